import { markRaw, toRaw } from 'vue';
import type { LibraryPhoto, ProjectRecord, ProjectSourceMode } from '#shared/library-types';
import { toBase64Url } from '#shared/photo-id';
import { describeListChange, fingerprintOfList, isSamePhoto } from '#shared/photo-list-change';
import { loadStored, setAside, store, tellStorageFailure } from '../../lib/stored-value';
import { snapshotPhoto, snapshotPhotos } from '../library/merge';

export const PROJECTS_STORAGE_KEY = 'pellux-studio.projects.v1';
/** Enough for the home page and for most projects; the index holds the rest. */
export const LOCAL_STORAGE_PHOTO_SEED = 300;
/** What is left of a seed when there are many projects: the covers still show after a restart. */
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
    () => records.map(withSmallSeed),
    () => records.map(withoutLongLists),
  );
}

const withSmallSeed = (project: ProjectRecord): ProjectRecord => ({
  ...project,
  photos: project.photos?.slice(0, SMALL_SEED),
});

/** What the storage takes when it has no room for more: the project's index knows the rest. */
function withoutLongLists(project: ProjectRecord): ProjectRecord {
  const isShort = (project.photos?.length ?? 0) <= SMALL_SEED || project.sourceMode === 'folder';
  return { ...withSmallSeed(project), sources: isShort ? project.sources : undefined };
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
  const newest = () => unwritten.get(id)?.photos;
  if (newest()) return [...newest()!];
  try {
    const index = await readIndex(id);
    // It may have changed meanwhile.
    if (newest()) return [...newest()!];
    if (index && index.length > photos.length) {
      lastIndex = served = { projectId: id, photos: index, written: Promise.resolve() };
      return index;
    }
  } catch (error) {
    console.error('[workspace] readPhotoIndex failed:', id, error);
  }
  return photos;
}

const READ_AGAIN_MS = 300;

/** Twice, since the beginning of the list would be written in its place: another program may just hold the file. */
async function readIndex(id: string): Promise<LibraryPhoto[] | null> {
  try {
    return await api.library.readPhotoIndex(id);
  } catch {
    await new Promise((resolve) => setTimeout(resolve, READ_AGAIN_MS));
    return api.library.readPhotoIndex(id);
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

/** Before the window closes. */
export function photoIndexWritten(): Promise<void> {
  writeAgain();
  return writing;
}

const haveSamePhotos = (a: readonly LibraryPhoto[], b: readonly LibraryPhoto[]) =>
  a === b || (a.length === b.length && a.every((photo, i) => isSamePhoto(photo, b[i])));
