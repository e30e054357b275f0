import { PRODUCT_SETTINGS } from './product-settings';
import type { UpdateDownloadChannel } from './update-types';

/** JSON, as all of the feed's files: YAML includes it. */
const FEED_FILE = 'app-update.yml';

export interface UpdateFeed {
  /** A plain folder behind an address. */
  provider: 'generic';
  /** The folder of the releases, with "/" at the end. */
  url: string;
  channel: string;
}

/** The newest release for one system and processor, by which its file is found in the feed's folder. */
export interface FeedRelease {
  version: string;
  file: string;
  size: number;
  /** In hexadecimal digits. */
  sha256: string;
}

const SYSTEM_MARKS: Record<string, string> = { darwin: '-mac', linux: '-linux' };

export function feedReleaseName(channel: string, platform: string, arch: string): string {
  return `${channel}${SYSTEM_MARKS[platform] ?? ''}${arch === 'x64' ? '' : `-${arch}`}.yml`;
}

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
