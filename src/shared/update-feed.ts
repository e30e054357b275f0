import { PRODUCT_SETTINGS } from './product-settings';
import type { UpdateDownloadChannel } from './update-types';

const FEED_FILE = 'app-update.yml';

export const DEFAULT_UPDATE_FEED_URL = normalizeUpdateFeedUrl(PRODUCT_SETTINGS.updateFeedUrl);

export function normalizeUpdateFeedUrl(address: string): string {
  return address.replace(/\/*$/, '/');
}

export function packagedUpdateFeedPath(resourcesPath: string): string {
  const separator = resourcesPath.includes('\\') ? '\\' : '/';
  return `${resourcesPath}${separator}${FEED_FILE}`;
}

/** Packages carry the file when they can update themselves. */
export function hasPackagedUpdateFeed({
  isPackaged,
  resourcesPath,
  exists,
}: {
  isPackaged: boolean;
  resourcesPath: string;
  exists: (path: string) => boolean;
}): boolean {
  return isPackaged && exists(packagedUpdateFeedPath(resourcesPath));
}

export function resolveUpdateDownloadChannel(hasFeed: boolean): UpdateDownloadChannel {
  return hasFeed ? 'in-app' : 'browser';
}
