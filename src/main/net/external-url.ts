import { PRODUCT_SETTINGS } from '#shared/product-settings';

export function isHttpsAddress(value: unknown): value is string {
  return typeof value === 'string' && URL.canParse(value) && new URL(value).protocol === 'https:';
}

/** A page of the cloud drive itself, and of nobody whose name only looks like it. */
export function isAllowedExternalUrl(address: string): boolean {
  // As it is written: a parsed address leaves out the usual port.
  const place = /^https:\/\/([^/?#]+)/i.exec(address)?.[1].toLowerCase();
  return isHttpsAddress(address) && PRODUCT_SETTINGS.panHosts.some((host) => host === place);
}
