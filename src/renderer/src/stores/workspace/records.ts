import { markRaw, toRaw } from 'vue';
import type { LibraryPhoto, ProjectRecord, ProjectSourceMode } from '#shared/library-types';
import { toBase64Url } from '#shared/photo-id';
import { loadStored, setAside, store, tellStorageFailure } from '../../lib/stored-value';
import { snapshotPhotos } from '../library/merge';

export const PROJECTS_STORAGE_KEY = 'pellux-studio.projects.v1';
/** Enough for the home page and for most projects; the index holds the rest. */
export const LOCAL_STORAGE_PHOTO_SEED = 300;
/** What is left of a seed when the storage has no room: the covers still show after a restart. */
const SMALL_SEED = 3;

export function loadPersistedProjects(): ProjectRecord[] {
  const what = '[workspace] failed to load persisted projects';
  const stored = (loadStored(PROJECTS_STORAGE_KEY, what, Array.isArray) ?? []) as unknown[];
  const projects = stored.filter(isProjectRecord);
  if (projects.length < stored.length) setAside(PROJECTS_STORAGE_KEY, JSON.stringify(stored));
  return projects.map(normalizeProjectRecord);
}

function isProjectRecord(value: unknown): value is ProjectRecord {
  const record = value as Partial<ProjectRecord> | null;
  return typeof record?.id === 'string' && typeof record.path === 'string';
}

/** Records of earlier versions say less of where their photos come from. */
export function normalizeProjectRecord(record: ProjectRecord): ProjectRecord {
  const photos = Array.isArray(record.photos) ? markRaw(record.photos) : undefined;
  const own = record.path ? [record.path] : [];
  const isCloud = record.kind === 'cloud';
  const sourceMode = isCloud || !record.sourceMode ? 'folder' : record.sourceMode;
  let { sources } = record;
  if (!sources?.length) {
    // Of a longer selection the seed tells only the beginning; its whole list is read when it is needed.
    const isWhole = (photos?.length ?? 0) >= record.photoCount;
    if (sourceMode === 'folder') sources = own;
    else sources = isWhole ? photos?.map(({ path }) => path) : [];
  }
  return { ...record, photos, sourceMode, sources };
}

export function persistProjects(projects: readonly ProjectRecord[]) {
  const records = toRaw(projects).map((project) => toRaw(project));
  store(
    PROJECTS_STORAGE_KEY,
    '[workspace] failed to persist projects',
    () => records,
    () => records.map(withoutLongLists),
  );
}

/** What the storage takes when it has no room for more: the project's index knows the rest. */
function withoutLongLists({ photos = [], sources, ...record }: ProjectRecord): ProjectRecord {
  const isShort = photos.length <= SMALL_SEED || record.sourceMode === 'folder';
  return { ...record, photos: photos.slice(0, SMALL_SEED), sources: isShort ? sources : undefined };
}

/** Several changes of one step end in one write. */
export function persistProjectsSoon(projects: () => readonly ProjectRecord[]) {
  setTimeout(() => persistProjects(projects()), 0);
}

/** The same folder always has the same id. */
export function projectIdForPath(path: string): string {
  return toBase64Url(new TextEncoder().encode(encodeURIComponent(path)));
}

export const newSelectionId = () => crypto.randomUUID();
export const uniquePaths = (paths: readonly string[]) => [...new Set(paths)].filter(Boolean);

export function projectSourceMode({ sourceMode }: Pick<ProjectRecord, 'sourceMode'>): ProjectSourceMode {
  return sourceMode === 'selection' ? 'selection' : 'folder';
}

export function photosSeedForLocalStorage(photos: readonly LibraryPhoto[]): LibraryPhoto[] {
  return markRaw(snapshotPhotos(photos.slice(0, LOCAL_STORAGE_PHOTO_SEED)));
}

/** Writes onto the record what it tells of its photo list. */
export function describeList(
  project: ProjectRecord,
  photos: readonly LibraryPhoto[],
  exportedIds: readonly string[],
): void {
  const present = photos.filter(({ missing }) => !missing);
  const exported = new Set(exportedIds);
  project.photos = photosSeedForLocalStorage(photos);
  project.coverPhotoIds = present.slice(0, 3).map(({ id }) => id);
  // Before its first download, an album counts the photos that the service reports.
  if (photos.length === 0 && project.kind === 'cloud') return;
  project.photoCount = photos.length;
  project.editedCount = present.filter(({ id }) => exported.has(id)).length;
}

/** The project's whole list: of a large project the record holds only the beginning. */
export async function storedPhotos({ id, photos = [], photoCount }: ProjectRecord): Promise<LibraryPhoto[]> {
  if (photos.length >= photoCount) return photos;
  const newest = unwritten.get(id);
  if (newest) return [...newest.photos];
  try {
    const index = await api.library.readPhotoIndex(id);
    if (index && index.length > photos.length) {
      lastIndex = { projectId: id, photos: index, written: Promise.resolve() };
      return index;
    }
  } catch (error) {
    console.error('[workspace] readPhotoIndex failed:', id, error);
  }
  return photos;
}

interface PhotoIndex {
  projectId: string;
  photos: readonly LibraryPhoto[];
  written: Promise<void>;
}

/** The one read or written last. A list may be megabytes long: it is not written when nothing has changed. */
let lastIndex: PhotoIndex | undefined;
let writing: Promise<void> = Promise.resolve();

/** By project, the list that the disk had no room for: marks and edits hang on the ids in it. */
const unwritten = new Map<string, PhotoIndex>();
const RETRY_MS = 5000;
let retry: ReturnType<typeof setTimeout> | undefined;

/** Settles when the main process holds this list or a newer one. Never rejects: the list in memory serves. */
export function persistProjectPhotoIndex(projectId: string, photos: readonly LibraryPhoto[]): Promise<void> {
  if (lastIndex?.projectId === projectId && haveSameFields(lastIndex.photos, photos))
    return lastIndex.written;
  const mine: PhotoIndex = { projectId, photos, written: Promise.resolve() };
  const newer = () => (lastIndex !== mine && lastIndex?.projectId === projectId ? lastIndex : undefined);
  lastIndex = mine;
  // Of several changes during one write, only the last is written.
  writing = writing.then(() => (newer() ? undefined : write(mine)));
  mine.written = writing.then(() => newer()?.written);
  return mine.written;
}

/** The main process serves thumbnails of all these photos. */
export const isIndexed = (projectId: string, photos: readonly LibraryPhoto[]) =>
  lastIndex?.projectId === projectId &&
  lastIndex.photos.length === photos.length &&
  lastIndex.photos.every(({ id, path }, i) => id === photos[i].id && path === photos[i].path);

async function write(index: PhotoIndex) {
  try {
    await api.library.writePhotoIndex(index.projectId, snapshotPhotos(index.photos));
    unwritten.delete(index.projectId);
  } catch (error) {
    console.error('[workspace] writePhotoIndex failed:', index.projectId, error);
    tellStorageFailure();
    unwritten.set(index.projectId, index);
    retry ??= setTimeout(writeAgain, RETRY_MS);
  }
}

function writeAgain() {
  clearTimeout(retry);
  retry = undefined;
  for (const [id, index] of unwritten) {
    // Unless a newer list has been written by then.
    writing = writing.then(() => (unwritten.get(id) === index ? write(index) : undefined));
  }
}

/** Before the window closes. */
export function photoIndexWritten(): Promise<void> {
  writeAgain();
  return writing;
}

function haveSameFields(a: readonly LibraryPhoto[], b: readonly LibraryPhoto[]): boolean {
  const isSame = (one: LibraryPhoto, other: LibraryPhoto) =>
    one === other ||
    (one.id === other.id &&
      one.path === other.path &&
      one.size === other.size &&
      one.mtimeMs === other.mtimeMs &&
      one.missing === other.missing);
  return a === b || (a.length === b.length && a.every((photo, i) => isSame(photo, b[i])));
}
