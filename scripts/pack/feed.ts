import { createHash } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import {
  feedReleaseName,
  normalizeUpdateFeedUrl,
  packagedUpdateFeedPath,
  type FeedRelease,
  type UpdateFeed,
} from '#shared/update-feed';
import { PRODUCT } from './product';
import type { Target } from './target';

const CHANNEL = 'latest';

/** The address of the folder that holds the releases. Null: packages don't update themselves. */
export function feedAddress(): string | null {
  const address = process.env.PELLUX_UPDATE_FEED_URL?.trim();
  return address ? normalizeUpdateFeedUrl(address) : null;
}

/** The file by which a package knows that it can. */
export function updateFeed(): string | null {
  const url = feedAddress();
  const feed: UpdateFeed | null = url ? { provider: 'generic', url, channel: CHANNEL } : null;
  return feed && JSON.stringify(feed);
}

/** For packages that can replace themselves. */
export function addUpdateFeed(resources: string) {
  const feed = updateFeed();
  if (feed) writeFileSync(packagedUpdateFeedPath(resources), feed);
}

/** Describes the package in a file beside it. Both go into the feed's folder. */
export function addFeedRelease(file: string, { platform, arch }: Target): FeedRelease | null {
  if (!feedAddress()) return null;
  const content = readFileSync(file);
  const release: FeedRelease = {
    version: PRODUCT.version,
    file: basename(file),
    size: content.length,
    sha256: createHash('sha256').update(content).digest('hex'),
  };
  writeFileSync(join(dirname(file), feedReleaseName(CHANNEL, platform, arch)), JSON.stringify(release));
  return release;
}
