import { createHash } from 'node:crypto';
import { join } from 'node:path';
import type { LibraryPhoto } from '#shared/library-types';
import { readIfThere } from '#shell/read-if-there';
import { replaceFile } from '#shell/replace-file';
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

/** A damaged index counts as missing: the next list of the project takes its place. */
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
