import { markRaw, toRaw } from 'vue';
import type { LibraryPhoto, ProjectRecord, ProjectSourceMode } from '#shared/library-types';
import { toBase64Url } from '#shared/photo-id';
import { loadStored, setAside, store } from '../../lib/stored-value';
import { learnOriginals } from '../../utils/names-in-album';
import { albumOf } from '../library/album-originals';
import { isInFolder, snapshotPhotos } from '../library/merge';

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

/** Its photos come along, and what was taken out stays out. */
export function moveProject(project: ProjectRecord, folder: string) {
  const { path, removedPaths } = project;
  if (path === folder) return;
  project.removedPaths = removedPaths?.map((removed) =>
    isInFolder(removed, path) ? folder + removed.slice(path.length) : removed,
  );
  project.path = folder;
  project.sources = [folder];
}

/** What a scan of the project's folder must not bring in. */
export const leftOutPaths = (project?: Pick<ProjectRecord, 'removedPaths' | 'exportedPaths'> | null) =>
  new Set([...(project?.removedPaths ?? []), ...(project?.exportedPaths ?? [])]);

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

/** The open project's photos, or those of another one. */
interface PhotoList {
  photos: readonly LibraryPhoto[];
  exportedIds: readonly string[];
}

const present = (photos: readonly LibraryPhoto[]) => photos.filter(({ missing }) => !missing);

export const coverIdsFromLibrary = ({ photos }: Pick<PhotoList, 'photos'>): string[] =>
  present(photos)
    .slice(0, 3)
    .map(({ id }) => id);

export function editedCountFromLibrary({ photos, exportedIds }: PhotoList): number {
  const exported = new Set(exportedIds);
  return present(photos).filter(({ id }) => exported.has(id)).length;
}

/** Writes onto the record what it tells of its photo list, and notes how an album calls its originals. */
export function describeList(
  project: ProjectRecord,
  photos: readonly LibraryPhoto[],
  exportedIds: readonly string[],
): void {
  const album = albumOf(project);
  if (album) learnOriginals(album, photos);
  project.photos = photosSeedForLocalStorage(photos);
  project.coverPhotoIds = coverIdsFromLibrary({ photos });
  // Before its first download, an album counts the photos that the service reports.
  if (photos.length === 0 && project.kind === 'cloud') return;
  project.photoCount = photos.length;
  project.editedCount = editedCountFromLibrary({ photos, exportedIds });
}
