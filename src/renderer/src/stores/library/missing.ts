import type { LibraryPhoto } from '#shared/library-types';
import { thumbnailUrl } from '../../lib/thumbnail-url';
import { useWorkspaceStore } from '../workspace';
import type { IsCurrent } from './loading';
import { asFound, asMissing, byPath } from './merge';
import type { LibraryState } from './state';

/** An unplugged drive fails for all photos in sight together: they are checked together. */
const GATHER_MS = 30;

/** A second look at photos whose thumbnail or file failed. */
export function missingActions(state: LibraryState, followLoad: () => IsCurrent) {
  let gathering: { ids: Set<string>; checked: Promise<void> } | null = null;
  let lastCheck = Promise.resolve();
  /** Since then, files may have been renamed or moved there. */
  let wasElsewhere = false;
  /** Paths of missing photos that the project's folder was looked through for. */
  let sought = new Set<string>();

  function bustThumbnail(photoId: string) {
    state.thumbBustById.value = { ...state.thumbBustById.value, [photoId]: Date.now() };
  }

  /** The file is there, but its content can't be shown; another version of it will be tried again. */
  function isUnreadable(photo: LibraryPhoto): boolean {
    return state.unreadableVersions.value.get(photo.id) === versionOf(photo);
  }

  function confirmMissing(photoId: string): Promise<void> {
    const photo = state.photosById.value.get(photoId);
    if (!photo || photo.missing || isUnreadable(photo)) return Promise.resolve();
    if (!gathering) {
      const ids = new Set<string>();
      const isCurrent = followLoad();
      const wait = new Promise((resolve) => setTimeout(resolve, GATHER_MS));
      const checked = wait.then(() => {
        gathering = null;
        return isCurrent() ? check([...ids], isCurrent) : undefined;
      });
      gathering = { ids, checked };
      lastCheck = checked;
    }
    gathering.ids.add(photoId);
    return gathering.checked;
  }

  async function check(ids: string[], isCurrent: IsCurrent) {
    const paths = ids.flatMap((id) => state.photosById.value.get(id)?.path ?? []);
    const found = await findOnDisk(paths);
    if (!isCurrent()) return;

    const checked = new Set(ids);
    const asked = new Set(paths);
    state.photos.value = state.photos.value.map((photo) => {
      // Its file may have been found elsewhere meanwhile.
      if (!checked.has(photo.id) || !asked.has(photo.path)) return photo;
      const now = found.get(photo.path);
      return now ? asFound(now, photo.id) : asMissing(photo);
    });
    // The main process serves only thumbnails of photos that the project's index holds.
    await useWorkspaceStore().syncActiveProjectLibrary();
    if (!isCurrent()) return;
    const now = ids.flatMap((id) => state.photosById.value.get(id) ?? []);
    seek(now.filter((photo) => photo.missing));
    await Promise.all(now.filter((photo) => !photo.missing).map(showAgain));
  }

  /** Once each time that the user has been elsewhere: a large folder takes long to look through. */
  function seek(gone: readonly LibraryPhoto[]) {
    if (!wasElsewhere || gone.every(({ path }) => sought.has(path))) return;
    // A network drive that is gone may take minutes to say so.
    if (state.isFolderRefreshing.value) return;
    wasElsewhere = false;
    for (const { path } of gone) sought.add(path);
    const { activeProjectId, syncOpenProjectLibrary } = useWorkspaceStore();
    if (activeProjectId) void syncOpenProjectLibrary(activeProjectId);
  }

  async function showAgain(photo: LibraryPhoto) {
    if (await canBeShown(photo.id)) return bustThumbnail(photo.id);
    const versions = new Map(state.unreadableVersions.value);
    state.unreadableVersions.value = versions.set(photo.id, versionOf(photo));
  }

  /**
   * The user comes back from elsewhere: a drive with missing photos may be plugged in again, and another program may
   * have saved the photo on show, which must look as it would be exported.
   */
  async function lookAgain() {
    wasElsewhere = true;
    const isCurrent = followLoad();
    // It may be about to find photos missing that have come back since.
    await lastCheck;
    const isAsked = ({ id, missing }: LibraryPhoto) => missing || id === state.selectedPhotoId.value;
    const asked = state.photos.value.filter(isAsked);
    if (asked.length === 0) return;
    const found = await findOnDisk(asked.map(({ path }) => path));
    if (!isCurrent()) return;
    const gone = asked.filter(({ path }) => !found.has(path));
    // What was there in between is sought anew.
    sought = new Set(gone.flatMap(({ path }) => (sought.has(path) ? path : [])));
    seek(gone);
    const isNew = (photo: LibraryPhoto) => {
      const now = found.get(photo.path);
      return now !== undefined && (photo.missing || versionOf(now) !== versionOf(photo));
    };
    const changed = state.photos.value.filter(isNew);
    if (changed.length === 0) return;
    state.photos.value = state.photos.value.map((photo) =>
      isNew(photo) ? asFound(found.get(photo.path)!, photo.id) : photo,
    );
    void useWorkspaceStore().syncActiveProjectLibrary();
    for (const { id, missing } of changed) if (!missing) bustThumbnail(id);
  }

  return {
    lookAgain,
    bustThumbnail,
    isUnreadable,
    confirmMissing,
    markMissing(photoId: string) {
      void confirmMissing(photoId);
    },
  };
}

async function findOnDisk(paths: string[]) {
  try {
    return byPath(await api.library.resolvePaths(paths));
  } catch (failure) {
    console.error('[library] confirmMissing resolve failed:', paths, failure);
    return byPath([]);
  }
}

const versionOf = ({ path, size, mtimeMs }: LibraryPhoto) => `${size} ${mtimeMs} ${path}`;

/** Only an answer of the main process says that a photo is unreadable; 503 means that it was too busy. */
async function canBeShown(photoId: string): Promise<boolean> {
  const answer = await fetch(thumbnailUrl(photoId)).catch(() => null);
  return !answer || answer.ok || answer.status === 503;
}
