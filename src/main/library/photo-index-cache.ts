import { createHash } from 'node:crypto';
import { copyFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { LibraryPhoto } from '#shared/library-types';
import { readIfThere } from '#shell/read-if-there';
import { replaceFile } from '#shell/replace-file';
import { asideOf } from '../aside';
import { inTurn } from '../file-turns';

/** What file systems allow for one name. */
const MAX_NAME_LENGTH = 255;

export function assertSafeProjectId(projectId: unknown): string {
  if (typeof projectId === 'string' && /^[\w-]+$/.test(projectId)) return projectId;
  throw new Error('illegal project id');
}

/** An id that holds a long folder path is shortened, with its hash to tell it from its neighbours. */
export function photoIndexPath(folder: string, projectId: string): string {
  const name = `${assertSafeProjectId(projectId)}.json`;
  if (name.length <= MAX_NAME_LENGTH) return join(folder, name);
  const hash = createHash('sha256').update(projectId).digest('hex');
  return join(folder, `${projectId.slice(0, 100)}-${hash}.json`);
}

export async function readPhotoIndexRaw(folder: string, projectId: string): Promise<LibraryPhoto[] | null> {
  const text = await readPhotoIndexText(folder, projectId);
  return text && parsePhotoIndex(text);
}

/** Null when the project has no index. */
export async function readPhotoIndexText(folder: string, projectId: string): Promise<Buffer | null> {
  return readIfThere(photoIndexPath(folder, projectId));
}

/** What can still be read of a damaged index, which is kept aside. Null when there is none. */
export function rescuePhotoIndex(folder: string, projectId: string): Promise<LibraryPhoto[] | null> {
  const path = photoIndexPath(folder, projectId);
  return inTurn(path, async () => {
    const text = await readIfThere(path);
    const whole = text && parsePhotoIndex(text);
    if (!text || whole) return whole;
    const photos = readableEntries(text.toString());
    await copyFile(path, asideOf(path));
    await replaceFile(path, JSON.stringify(photos));
    return photos;
  });
}

/** Each entry begins alike. In a file's name, the quotes would be escaped. */
function readableEntries(text: string): LibraryPhoto[] {
  return text
    .split(/(?=\{"id":")/)
    .flatMap((entry) => {
      try {
        return [JSON.parse(entry.replace(/[,\]]$/, '')) as LibraryPhoto];
      } catch {
        return [];
      }
    })
    .filter(({ id, path }) => id && path);
}

/** Null when the index is damaged. */
export function parsePhotoIndex(text: Buffer): LibraryPhoto[] | null {
  try {
    const photos: unknown = JSON.parse(text.toString());
    if (Array.isArray(photos)) return photos as LibraryPhoto[];
  } catch {
    // As below.
  }
  console.error('[library] a photo index is damaged');
  return null;
}

export function writePhotoIndex(
  folder: string,
  projectId: string,
  photos: readonly LibraryPhoto[],
): Promise<void> {
  const path = photoIndexPath(folder, projectId);
  return inTurn(path, async () => replaceFile(path, JSON.stringify(photos)));
}
