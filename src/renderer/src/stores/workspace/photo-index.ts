import type { LibraryPhoto, ProjectRecord } from '#shared/library-types';
import { describeListChange, fingerprintOfList, isSamePhoto } from '#shared/photo-list-change';
import { tellStorageFailure } from '../../lib/stored-value';
import { showToast } from '../../lib/toast';
import { mergePhotosByPath, snapshotPhoto, snapshotPhotos } from '../library/merge';

/**
 * The project's whole list: of a large project the record holds only the beginning. Fails when the index can't be read
 * now: marks and edits hang on the ids in it, so the beginning must never be taken for all of it.
 */
export async function storedPhotos({
  id,
  photos = [],
  photoCount,
}: Pick<ProjectRecord, 'id' | 'photos' | 'photoCount'>): Promise<LibraryPhoto[]> {
  if (photos.length >= photoCount) return photos;
  const newest = () => unwritten.get(id)?.photos;
  if (newest()) return [...newest()!];
  const index = await readIndex(id);
  // It may have changed meanwhile.
  if (newest()) return [...newest()!];
  if (Array.isArray(index)) {
    if (index.length <= photos.length) return photos;
    lastIndex = served = { projectId: id, photos: index, written: Promise.resolve() };
    return index;
  }
  const rescued = await api.library.rescuePhotoIndex(id);
  if (!rescued) return photos;
  showToast('项目的照片列表有损坏，已恢复其中可读取的部分，原文件已另存', { tone: 'error', duration: 8000 });
  return mergePhotosByPath(photos, rescued);
}

const READ_AGAIN_MS = 300;

/** Twice: another program may just hold the file. */
async function readIndex(id: string): Promise<LibraryPhoto[] | null> {
  const read = () => api.library.readPhotoIndex(id);
  try {
    return await read().catch(async () => {
      await new Promise((resolve) => setTimeout(resolve, READ_AGAIN_MS));
      return read();
    });
  } catch (error) {
    console.error('[workspace] readPhotoIndex failed:', id, error);
    throw new Error('项目的照片列表暂时无法读取，请稍后再试', { cause: error });
  }
}

interface PhotoIndex {
  projectId: string;
  photos: readonly LibraryPhoto[];
  written: Promise<void>;
}

/** The one read last or to be written last. It is not written again when nothing has changed. */
let lastIndex: PhotoIndex | undefined;
/** The one that the main process has read or written last, as far as is known here. */
let served: PhotoIndex | undefined;
let writing: Promise<void> = Promise.resolve();

/** By project, the newest list while the disk does not hold it: marks and edits hang on the ids in it. */
const unwritten = new Map<string, PhotoIndex>();
const RETRY_MS = 5000;
let retry: ReturnType<typeof setTimeout> | undefined;

/** Settles when the main process holds this list or a newer one. Never rejects: the list in memory serves. */
export function persistProjectPhotoIndex(projectId: string, photos: readonly LibraryPhoto[]): Promise<void> {
  if (lastIndex?.projectId === projectId && haveSamePhotos(lastIndex.photos, photos))
    return lastIndex.written;
  const mine: PhotoIndex = { projectId, photos, written: Promise.resolve() };
  lastIndex = mine;
  unwritten.set(projectId, mine);
  writeInTurn(mine);
  mine.written = writing.then(() => {
    const newest = unwritten.get(projectId);
    return newest === mine ? undefined : newest?.written;
  });
  return mine.written;
}

/** Of several changes during one write, only the last is written. */
function writeInTurn(index: PhotoIndex) {
  writing = writing.then(() => (unwritten.get(index.projectId) === index ? write(index) : undefined));
}

/** The main process serves thumbnails of all these photos. */
export const isIndexed = (projectId: string, photos: readonly LibraryPhoto[]) =>
  lastIndex?.projectId === projectId &&
  lastIndex.photos.length === photos.length &&
  lastIndex.photos.every(({ id, path }, i) => id === photos[i].id && path === photos[i].path);

async function write(index: PhotoIndex) {
  const { projectId, photos } = index;
  try {
    if (!(await writeChange(index))) await api.library.writePhotoIndex(projectId, snapshotPhotos(photos));
    served = index;
    if (unwritten.get(projectId) === index) unwritten.delete(projectId);
  } catch (error) {
    console.error('[workspace] writePhotoIndex failed:', projectId, error);
    tellStorageFailure();
    retry ??= setTimeout(writeAgain, RETRY_MS);
  }
}

/** A long list takes the bridge longer than a frame. */
const LONG_LIST = 1000;

/** Answers whether the main process could make the new list from the one it holds. */
async function writeChange({ projectId, photos }: PhotoIndex): Promise<boolean> {
  if (photos.length < LONG_LIST || served?.projectId !== projectId) return false;
  const change = describeListChange(served.photos, photos).map((part) =>
    Array.isArray(part) ? part : snapshotPhoto(part),
  );
  return api.library.changePhotoIndex(projectId, fingerprintOfList(served.photos), change);
}

function writeAgain() {
  clearTimeout(retry);
  retry = undefined;
  for (const index of unwritten.values()) writeInTurn(index);
}

/** Before the window closes: answers whether the disk holds every list. */
export async function photoIndexWritten(): Promise<boolean> {
  writeAgain();
  await writing;
  return unwritten.size === 0;
}

const haveSamePhotos = (a: readonly LibraryPhoto[], b: readonly LibraryPhoto[]) =>
  a === b || (a.length === b.length && a.every((photo, i) => isSamePhoto(photo, b[i])));
