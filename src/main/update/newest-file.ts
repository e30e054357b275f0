import { readFile } from 'node:fs/promises';
import { feedReleaseName, type FeedRelease, type UpdateFeed } from '#shared/update-feed';

/** What the package's feed has for this system and processor. */
export async function newestFile(feedFile: string) {
  const { url, channel } = JSON.parse(await readFile(feedFile, 'utf8')) as UpdateFeed;
  const answer = await fetch(new URL(feedReleaseName(channel, process.platform, process.arch), url));
  if (!answer.ok) throw new Error(`the feed answered ${answer.status}`);
  const release = (await answer.json()) as FeedRelease;
  return { ...release, address: new URL(encodeURIComponent(release.file), url) };
}
