import { normalizeUpdateFeedUrl } from '#shared/update-feed';

/** The address of the folder that holds the releases. Null: packages don't update themselves. */
export function feedAddress(): string | null {
  const address = process.env.PELLUX_UPDATE_FEED_URL?.trim();
  return address ? normalizeUpdateFeedUrl(address) : null;
}

/** The file by which a package knows that it can. */
export function updateFeed(): string | null {
  const url = feedAddress();
  return url && `provider: generic\nurl: ${url}\nchannel: latest\n`;
}
