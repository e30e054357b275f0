import type { PhotoEditSnapshot } from '#shared/photo-edit-types';
import { createQueues } from '#shared/queues';
import { failureText } from '../../lib/failure-text';
import { useLibraryStore } from '../library';
import { counters } from './counters';
import { earlierSyncs, leaveSyncs, noteWritten, withSyncsLeft } from './kept-syncs';
import { persistedToSnapshot, snapshotToPersisted } from './photo-edit-record';
import { state } from './state';

const MAX_CACHED_EDITS = 200;
/** The quiet that a change waits for, and the longest that it waits while others follow. */
const PERSIST_DEBOUNCE_MS = 400;
const PERSIST_MAX_WAIT_MS = 1000;
/** A disk that was full may have room again. */
const PERSIST_RETRY_MS = 15_000;

const SAVE_FAILED = '修图保存失败：';
export const UNREADABLE = '这张照片的修图记录无法读取，已按未修图打开；继续修图时会另存原记录';

/** The edits of the photos seen last, newest last. The open one stays, and what is not in its file yet with all after it. */
const photoEditCache = new Map<string, PhotoEditSnapshot>();
const unsaved = new Map<string, { since: number; timer?: ReturnType<typeof setTimeout> }>();
/** What the photos' edit files are going through, the newest content last. */
const fileWork = createQueues<string>();
const unreadable = new Set<string>();
/** By photo, why its last write failed; the newest failure last. */
const refused = new Map<string, string>();
let isDiskInTrouble = false;

export const cachedPhotoEdit = (photoId: string) => photoEditCache.get(photoId);

/** Whether the photo's edit file is there but can't be read. Its first write sets the old file aside. */
export const hasUnreadableEdit = (photoId: string) => unreadable.has(photoId);

/** Keeps what the photo has anyway, without a write. */
export function cachePhotoEdit(photoId: string, edit: PhotoEditSnapshot) {
  photoEditCache.delete(photoId);
  photoEditCache.set(photoId, edit);
  for (const oldId of photoEditCache.keys()) {
    if (oldId === counters.editPhotoId) continue;
    if (photoEditCache.size <= MAX_CACHED_EDITS || unsaved.has(oldId) || fileWork.last.has(oldId)) break;
    photoEditCache.delete(oldId);
  }
}

const FOUND: readonly (keyof PhotoEditSnapshot)[] = ['faceGeoms', 'foundFaceGroups', 'bodyPose'];

/** Records are replaced when they change, so an edit that refers to the same ones is the same. */
export function rememberPhotoEdit(photoId: string, edit: PhotoEditSnapshot) {
  const before = photoEditCache.get(photoId);
  const changed = (Object.keys({ ...before, ...edit }) as (keyof PhotoEditSnapshot)[]).filter(
    (field) => before?.[field] !== edit[field],
  );
  if (changed.length === 0) return;
  cachePhotoEdit(photoId, edit);
  useLibraryStore().followEdit(photoId, before, edit);
  // Nobody may lose a damaged file to what the application found out by itself.
  const byHand = changed.some((field) => !FOUND.includes(field));
  if (byHand || !unreadable.has(photoId)) schedulePersistPhotoEdit(photoId);
}

export function schedulePersistPhotoEdit(photoId: string) {
  const now = performance.now();
  const { since = now, timer } = unsaved.get(photoId) ?? {};
  clearTimeout(timer);
  const wait = Math.max(0, Math.min(PERSIST_DEBOUNCE_MS, since + PERSIST_MAX_WAIT_MS - now));
  unsaved.set(photoId, { since, timer: setTimeout(() => persistWhenDue(photoId), wait) });
}

/** A paste may reach thousands of photos: their files must not hold up the window, nor the photo at work now. */
const MAX_WRITES_AT_ONCE = 8;
const due: string[] = [];
let writing = 0;
let readers = 0;

function persistWhenDue(photoId: string) {
  due.push(photoId);
  persistDue();
}

function persistDue() {
  while (due.length > 0 && writing < (readers > 0 ? 1 : MAX_WRITES_AT_ONCE)) {
    writing++;
    void persistPhotoEditNow(due.pop()!).then(() => {
      writing--;
      persistDue();
    });
  }
}

/** For work that reads many edits while the user waits: writes at the same time would make it several times as long. */
async function readFirst(work: () => Promise<void>) {
  readers++;
  try {
    await work();
  } finally {
    readers--;
    persistDue();
  }
}

/** Answers whether the file holds the photo's newest edit now. */
export function persistPhotoEditNow(photoId: string): Promise<boolean> {
  clearTimeout(unsaved.get(photoId)?.timer);
  return fileWork.inTurn(photoId, async () => {
    const edit = photoEditCache.get(photoId);
    if (!edit || !unsaved.has(photoId)) return true;
    clearTimeout(unsaved.get(photoId)?.timer);
    unsaved.delete(photoId);
    try {
      await api.editor.writePhotoEdit(photoId, snapshotToPersisted(edit));
      noteWritten(photoId, edit);
      unreadable.delete(photoId);
      withdrawFailure(photoId);
      retryRefused();
      return true;
    } catch (failure) {
      console.warn('[editor] writePhotoEdit failed:', photoId, failure);
      isDiskInTrouble = true;
      refused.delete(photoId);
      refused.set(photoId, SAVE_FAILED + failureText(failure, '未知错误'));
      state.syncStatusMessage = editFileTrouble();
      if (photoEditCache.has(photoId) && !unsaved.has(photoId)) {
        const timer = setTimeout(() => persistWhenDue(photoId), PERSIST_RETRY_MS);
        unsaved.set(photoId, { since: performance.now(), timer });
      }
      return false;
    }
  });
}

/** Where one edit could be saved, there is room again: until theirs are, a crash would cost them. */
function retryRefused() {
  if (!isDiskInTrouble) return;
  isDiskInTrouble = false;
  [...refused.keys()].forEach(persistWhenDue);
}

function withdrawFailure(photoId: string) {
  if (!refused.delete(photoId) || refused.size > 0) return;
  if (state.syncStatusMessage?.startsWith(SAVE_FAILED)) state.syncStatusMessage = editFileTrouble();
}

/** What the user has to know as long as it lasts. */
export const editFileTrouble = (): string | null =>
  [...refused.values()].at(-1) ??
  (counters.editPhotoId && hasUnreadableEdit(counters.editPhotoId) ? UNREADABLE : null);

/** The photos whose newest edit is not in its file yet. */
export const unsavedPhotoIds = () => [...new Set([...unsaved.keys(), ...fileWork.last.keys()])];

/** Forgets the edit, and lets nothing that was on its way come back after `removeFile`. */
export async function forgetPhotoEdit(photoId: string, removeFile: () => Promise<void>) {
  const edit = photoEditCache.get(photoId);
  forget(photoId);
  try {
    await fileWork.inTurn(photoId, async () => {
      await leaveSyncs(photoId);
      await removeFile();
      forget(photoId);
    });
    unreadable.delete(photoId);
    useLibraryStore().followEdit(photoId, edit, undefined);
  } catch (failure) {
    // What could not be removed is still the photo's edit.
    if (edit && !photoEditCache.has(photoId)) rememberPhotoEdit(photoId, edit);
    throw failure;
  }
}

function forget(photoId: string) {
  clearTimeout(unsaved.get(photoId)?.timer);
  unsaved.delete(photoId);
  withdrawFailure(photoId);
  photoEditCache.delete(photoId);
}

/**
 * From memory or from the photo's file; null for a photo without an edit. It stays in memory while the caller reads
 * those of other photos.
 */
export async function loadPhotoEdit(photoId: string, sourcePath?: string): Promise<PhotoEditSnapshot | null> {
  const known = photoEditCache.get(photoId);
  if (!known) return loadPhotoEditFromDisk(photoId, sourcePath);
  cachePhotoEdit(photoId, known);
  return known;
}

/** Saved edits that are read at the same time. */
const READS_AT_ONCE = 16;

/** Has them read a few at a time; they are in memory when they are used, however many follow. */
export function forEachEdit(photoIds: readonly string[], use: (photoId: string) => void): Promise<void> {
  const { photosById } = useLibraryStore();
  return readFirst(async () => {
    for (let start = 0; start < photoIds.length; start += READS_AT_ONCE) {
      const some = photoIds.slice(start, start + READS_AT_ONCE);
      await Promise.all(some.map((photoId) => loadPhotoEdit(photoId, photosById.get(photoId)?.path)));
      some.forEach(use);
    }
  });
}

export async function loadPhotoEditFromDisk(
  photoId: string,
  sourcePath?: string,
  { isOpening = false } = {},
): Promise<PhotoEditSnapshot | null> {
  const [stored] = await Promise.all([readStoredEdit(photoId, sourcePath), earlierSyncs()]);
  // Someone may have edited the photo meanwhile.
  const newer = photoEditCache.get(photoId);
  if (newer) return newer;
  if (stored) cachePhotoEdit(photoId, stored);
  const edit = withSyncsLeft(photoId, stored, isOpening);
  if (edit && edit !== stored) rememberPhotoEdit(photoId, edit);
  return edit;
}

async function readStoredEdit(photoId: string, sourcePath?: string) {
  try {
    const stored = await api.editor.readPhotoEdit(photoId, sourcePath);
    const edit = stored && persistedToSnapshot(stored);
    unreadable.delete(photoId);
    return edit;
  } catch (failure) {
    console.warn('[editor] readPhotoEdit failed:', photoId, failure);
    unreadable.add(photoId);
    return null;
  }
}
