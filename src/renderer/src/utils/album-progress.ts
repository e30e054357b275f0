/*
 * Joins the library's photos, the album's records and this machine's binding into one computed
 * value, worked out anew when the store data it has read changes. Each photo first gets a state
 * from `deriveCloudPhotoState`; the counts of these states are then weighed against the names and
 * numbers recorded for the album, which may hold photos that the library lacks.
 */
import { computed, type ComputedRef } from 'vue';
import type { AlbumProgress } from '#shared/cloud-link-types';
import { useCloudLinkStore } from '../stores/cloud-link';
import { useLibraryStore } from '../stores/library';
import { useWorkspaceStore } from '../stores/workspace';
import {
  backlogAgeSeconds,
  countByCloudPhotoState,
  deriveCloudPhotoState,
  normalizeWorkflowStatus,
} from './cloud-photo-state';

/** The open project's figures. The backlog's age is that of the last change, not of a clock. */
export function useAlbumProgress(): ComputedRef<AlbumProgress> {
  const workspace = useWorkspaceStore();
  const library = useLibraryStore();
  const cloudLink = useCloudLinkStore();

  return computed(() => {
    const project = workspace.activeProject;
    const albumId = project?.kind === 'cloud' ? project.cloudAlbumId : undefined;
    // An unset switch counts as on: only an explicit false turns manual retouching off.
    const isManual = project?.kind === 'cloud' && project.enableManualRetouch !== false;
    // Without the first test, a project without an album and a missing binding would compare
    // undefined with undefined and pass for bound.
    const boundHere = albumId !== undefined && cloudLink.binding?.albumId === albumId;
    const meta = albumId === undefined ? new Map() : cloudLink.photoMetaMap(albumId);

    const exported = new Set(library.exportedIds);
    const photos = library.photos.map((photo) => {
      const fileName = photo.path.split(/[\\/]/).at(-1) || photo.name;
      return { ...photo, fileName, key: fileName.toLowerCase() };
    });
    const localNames = new Set(photos.map(({ key }) => key));
    // Under the names that the library shows.
    const uploadedFileNames = new Set(
      boundHere ? photos.map(({ fileName }) => fileName).filter(cloudLink.isPhotoUploaded) : [],
    );
    // The order of `photos` must be kept: `retouchedPendingIds` finds each state by its photo's
    // index.
    const states = photos.map(({ id, path, missing, fileName, key }) =>
      deriveCloudPhotoState({
        fileName,
        localPath: missing ? null : path,
        hasEditParams: exported.has(id),
        uploadedFileNames,
        serverStatus: meta.get(key)?.status,
      }),
    );
    const counts = countByCloudPhotoState(states);

    const namesOnService = (status: string) =>
      [...meta].filter(([, item]) => normalizeWorkflowStatus(item.status) === status).map(([name]) => name);
    const uploadedNames = new Set(namesOnService('uploaded'));
    // In lower case, so that the same name isn't counted twice for its spelling.
    if (boundHere) for (const name of cloudLink.uploadedNameSet) uploadedNames.add(name.toLowerCase());

    const present = photos.filter(({ missing }) => !missing).length;
    const notHere = namesOnService('cloudPending').filter((name) => !localNames.has(name)).length;
    // With 10 pending, 7 present and 4 pending names not here, max(3, 4, 0) gives 4; with 5, 7 and
    // none, max(-2, 0, 0) gives 0.
    const cloudPending = isManual ? Math.max((project.pendingCount ?? 0) - present, notHere, 0) : 0;
    const oldestPendingCtime =
      boundHere && isManual && cloudPending > 0 ? (cloudLink.snapshot?.oldestPendingCtime ?? null) : null;

    return {
      cloudPending,
      localPending: counts.localPending,
      retouchedPending: counts.retouchedPending,
      uploaded: Math.max(counts.uploaded, uploadedNames.size),
      retouchedPendingIds: photos
        .filter((_, index) => states[index] === 'retouchedPending')
        .map(({ id }) => id),
      oldestPendingCtime,
      backlogSeconds: backlogAgeSeconds(oldestPendingCtime),
      isManual,
      boundHere,
    };
  });
}
