import { lstat, opendir, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { errorMessage } from '#shared/error-message';
import { isTemporary, throughTemporaryFile } from './replace-file';

type Kind = 'file' | 'folder';

/**
 * Removes what a killed run has made in a folder that other users may write to as well. They could put a link to the
 * user's files in the place of what is being removed: so only what is the user's own goes, and of the kind that was made
 * there. What can't go stands in nobody's way.
 */
export async function removeLeftBehind(path: string, kind: Kind, owner: number, before = Infinity) {
  try {
    const found = await lstat(path);
    const isKind = kind === 'folder' ? found.isDirectory() : found.isFile();
    if (!isKind || found.uid !== owner || found.mtimeMs >= before) return;
    await rm(path, { recursive: kind === 'folder', force: true, maxRetries: 5, retryDelay: 50 });
  } catch (error) {
    tellThatItStays(error);
  }
}

const tellThatItStays = (error: unknown) =>
  console.warn('[shell] what an earlier run left stays:', errorMessage(error));

/** In the folder and all below it. */
export async function removeAbandonedBelow(folder: string) {
  const folders: string[] = [];
  let hasAny = false;
  try {
    // Tens of thousands of edits may lie there: all their names at once would hold up the event loop.
    for await (const entry of await opendir(folder, { bufferSize: 256 })) {
      if (entry.isDirectory()) folders.push(join(folder, entry.name));
      hasAny ||= isTemporary(entry.name);
    }
  } catch (error) {
    return tellThatItStays(error);
  }
  if (hasAny) await removeAbandoned(folder);
  for (const each of folders) await removeAbandonedBelow(each);
}

/** What was being written, under a temporary name, when the application was killed. */
export async function removeAbandoned(folder: string, kind: Kind = 'file') {
  try {
    const names = (await readdir(folder)).filter(isTemporary);
    if (names.length === 0) return;
    // A network drive may number its users in its own way, and have its own clock.
    const own = await throughTemporaryFile(folder, '', (file) => lstat(file));
    const startedAt = own.mtimeMs - (Date.now() - performance.timeOrigin);
    for (const name of names) await removeLeftBehind(join(folder, name), kind, own.uid, startedAt);
  } catch (error) {
    tellThatItStays(error);
  }
}
