import { computed, watch, type ComputedRef } from 'vue';
import { photoNameKey } from '#shared/album-photo-names';
import type { AlbumProgress, CloudPhotoState, PhotoMetaItem } from '#shared/cloud-link-types';
import type { LibraryPhoto } from '#shared/library-types';
import { fileNameOf } from '#shared/photo-files';
import { useCloudLinkStore } from './cloud-link';
import { useLibraryStore } from './library';
import { useWorkspaceStore } from './workspace';
import {
  backlogAgeSeconds,
  countByCloudPhotoState,
  deriveCloudPhotoState,
  normalizeWorkflowStatus,
} from '../utils/cloud-photo-state';
import { copiesOfOriginals, nameInAlbum, takeNamesInAlbum, type AlbumHere } from '../utils/names-in-album';

/** That to which the open project's photos go. */
function albumOfProject(): AlbumHere | null {
  const { activeProject: project } = useWorkspaceStore();
  if (project?.kind === 'cloud') return { albumId: project.cloudAlbumId!, folder: project.path };
  const { binding } = useCloudLinkStore();
  return binding && { albumId: binding.albumId, folder: binding.downloadDir };
}

/** Tells the name by which the album service knows a photo of the open project. For many of them at once. */
function cloudNames(): (photo: LibraryPhoto) => string {
  const album = albumOfProject();
  return album ? (photo) => nameInAlbum(album, photo) : ({ path }) => fileNameOf(path);
}

export const cloudFileName = (photo: LibraryPhoto): string => cloudNames()(photo);

/** Those found last: whole lists are asked about photo by photo. */
let copies: { among?: readonly LibraryPhoto[]; album?: string; found: ReadonlySet<string> } = {
  found: new Set(),
};

/**
 * Whether the open project has the photo itself as well, beside this copy: it must not take that one's place in the
 * album.
 */
export function isCopyInAlbum(photo: LibraryPhoto): boolean {
  const album = albumOfProject();
  if (!album) return false;
  const { photos } = useLibraryStore();
  const place = `${album.albumId} ${album.folder}`;
  if (copies.among !== photos || copies.album !== place) {
    const present = photos.filter(({ missing }) => !missing);
    copies = { among: photos, album: place, found: copiesOfOriginals(album, present) };
  }
  return copies.found.has(photo.path);
}

/** Whether the album has the photo as it is here, as far as this machine knows. */
export const isInAlbum = (photo: LibraryPhoto): boolean =>
  useCloudLinkStore().isPhotoUploaded(cloudFileName(photo)) &&
  !useLibraryStore().isEditedSinceSent(photo.id) &&
  !isCopyInAlbum(photo);

/** For a photo that is sent now: no other one may go under its name. */
export function keepCloudFileName(photo: LibraryPhoto) {
  const album = albumOfProject();
  if (album) takeNamesInAlbum(album, [photo]);
}

const NONE: ReadonlySet<string> = new Set();

/** By photo id, where each photo of the open project stands. Copies don't go there. */
export function useCloudPhotoStates(): ComputedRef<ReadonlyMap<string, CloudPhotoState>> {
  const workspace = useWorkspaceStore();
  const library = useLibraryStore();
  const cloudLink = useCloudLinkStore();

  return computed(() => {
    const albumId = workspace.activeProject?.cloudAlbumId;
    const boundHere = cloudLink.isBoundTo(albumId);
    const meta = albumId === undefined ? undefined : cloudLink.photoMetaMap(albumId);
    const exported = new Set(library.exportedIds);
    const photos = library.photos.filter((photo) => !isCopyInAlbum(photo));
    const names = photos.map(cloudNames());
    // Under the names that the library shows.
    const uploadedFileNames = new Set(boundHere ? names.filter(cloudLink.isPhotoUploaded) : []);
    return new Map(
      photos.map((photo, index) => {
        const fileName = names[index];
        const serverStatus = meta?.get(photoNameKey(fileName))?.status;
        const status = normalizeWorkflowStatus(serverStatus);
        const isOpenAgain = !photo.missing && library.isEditedSinceSent(photo.id);
        // It was read before the photo came here, or is about an older picture.
        const isOld = (!photo.missing && status === 'cloudPending') || (isOpenAgain && status === 'uploaded');
        const state = deriveCloudPhotoState({
          fileName,
          localPath: photo.missing ? null : photo.path,
          hasEditParams: exported.has(photo.id),
          uploadedFileNames: isOpenAgain ? NONE : uploadedFileNames,
          serverStatus: isOld ? null : serverStatus,
        });
        return [photo.id, state];
      }),
    );
  });
}

/** The open project's figures. The backlog's age is that of the last change, not of a clock. */
export function useAlbumProgress(states = useCloudPhotoStates()): ComputedRef<AlbumProgress> {
  const workspace = useWorkspaceStore();
  const library = useLibraryStore();
  const cloudLink = useCloudLinkStore();

  const openAlbumId = computed(() => {
    const project = workspace.activeProject;
    return project?.kind === 'cloud' ? project.cloudAlbumId : undefined;
  });
  /** Another one after each arrival, as long as originals wait for this machine. */
  const waitsSince = computed(() =>
    cloudLink.isBoundTo(openAlbumId.value) ? cloudLink.snapshot!.oldestPendingCtime : null,
  );
  /** Apart from the figures, which would follow each new snapshot of the link. */
  const isCounted = computed(() => cloudLink.snapshot?.boundMachineCount != null);
  // Without the marks, nothing tells of photos that aren't in the project.
  watch([openAlbumId, waitsSince], ([id]) => id && void cloudLink.loadPhotoMeta(id, { changesOnly: true }), {
    immediate: true,
  });

  return computed(() => {
    const project = workspace.activeProject;
    const albumId = openAlbumId.value;
    const isManual = project?.kind === 'cloud' && project.enableManualRetouch !== false;
    const boundHere = cloudLink.isBoundTo(albumId);
    const meta: ReadonlyMap<string, PhotoMetaItem> =
      albumId === undefined ? new Map() : cloudLink.photoMetaMap(albumId);

    const { photos } = library;
    const names = photos.map(cloudNames()).map(photoNameKey);
    const localNames = new Set(names);
    const counts = countByCloudPhotoState([...states.value.values()]);

    const namesOnService = (status: string) =>
      [...meta].filter(([, item]) => normalizeWorkflowStatus(item.status) === status).map(([name]) => name);
    const uploadedNames = new Set(namesOnService('uploaded'));
    if (boundHere) for (const name of cloudLink.uploadedNameSet) uploadedNames.add(photoNameKey(name));
    // Of those that are open again, viewers see an older picture.
    photos.forEach(({ id }, index) => {
      if (states.value.get(id) === 'retouchedPending') uploadedNames.delete(names[index]);
    });

    const uploaded = Math.max(counts.uploaded, uploadedNames.size);
    const isWithheld = (name: string) => meta.get(name)?.hidden || meta.get(name)?.rejected;

    const present = photos.filter(({ missing }) => !missing).length;
    const notHere = namesOnService('cloudPending').filter((name) => !localNames.has(name)).length;
    // The project's count is as old as the last list of albums: photos taken out since don't come again.
    const isComplete = boundHere && isCounted.value && waitsSince.value === null;
    const cloudPending =
      isManual && !isComplete ? Math.max((project.pendingCount ?? 0) - present, notHere, 0) : 0;
    const oldestPendingCtime = cloudPending > 0 ? waitsSince.value : null;

    return {
      cloudPending,
      localPending: counts.localPending,
      retouchedPending: counts.retouchedPending,
      uploaded,
      packable: uploaded - [...uploadedNames].filter(isWithheld).length,
      retouchedPendingIds: photos
        .filter(({ id }) => states.value.get(id) === 'retouchedPending')
        .map(({ id }) => id),
      oldestPendingCtime,
      backlogSeconds: backlogAgeSeconds(oldestPendingCtime),
      isManual,
      boundHere,
    };
  });
}
