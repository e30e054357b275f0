import { PRODUCT_SETTINGS } from '#shared/product-settings';

export function isHttpsAddress(value: unknown): value is string {
  return typeof value === 'string' && URL.canParse(value) && new URL(value).protocol === 'https:';
}

/** A page of the cloud drive itself, and of nobody whose name only looks like it. */
export function isAllowedExternalUrl(address: string): boolean {
  if (!isHttpsAddress(address)) return false;
  const { hostname, port, username, password } = new URL(address);
  return !username && !password && !port && PRODUCT_SETTINGS.panHosts.includes(hostname);
}
