/*
 * Gathers the cloud side of the open project for the gallery: album id, photo states, progress,
 * server marks and categories. The album id drives the rest: when it changes, the categories are
 * loaded anew and the marks are looked up in the new album's map. Photos are matched with server
 * items by file name, not by id.
 */
import { computed, ref, shallowRef, watch } from 'vue';
import { photoNameKey } from '#shared/album-photo-names';
import type { AlbumCategory } from '#shared/cloud-album-types';
import type { CloudPhotoState } from '#shared/cloud-link-types';
import type { LibraryPhoto } from '#shared/library-types';
import type { LoadStatus } from '../../stores/auth';
import { useCloudLinkStore } from '../../stores/cloud-link';
import { useLibraryStore } from '../../stores/library';
import { useWorkspaceStore } from '../../stores/workspace';
import { cloudFileName, useAlbumProgress, useCloudPhotoStates } from '../../stores/album-progress';
import { syncOriginals } from '../album/sync-originals';

export const CLOUD_STATE_LABEL: Record<CloudPhotoState, string> = {
  cloudPending: '云端待下载',
  localPending: '待修',
  retouchedPending: '待回传',
  uploaded: '已回传',
};

export type GalleryAlbum = ReturnType<typeof useGalleryAlbum>;

/** What the gallery knows and does of the open project's cloud album. Without one, `albumId` is undefined. */
export function useGalleryAlbum() {
  const workspace = useWorkspaceStore();
  const library = useLibraryStore();
  const cloudLink = useCloudLinkStore();

  // Only a project of kind `cloud` has an album here; an id that is missing or 0 becomes undefined
  // as well.
  const albumId = computed(() => {
    const project = workspace.activeProject;
    return project?.kind === 'cloud' ? project.cloudAlbumId || undefined : undefined;
  });
  const isCloudWorkbench = computed(() => albumId.value !== undefined);
  const states = useCloudPhotoStates();
  const progress = useAlbumProgress(states);
  const items = computed(() =>
    albumId.value === undefined ? undefined : cloudLink.photoMetaMap(albumId.value),
  );
  // The name goes through `photoNameKey` because the map is looked up by that key; a bare file
  // name could miss its item.
  const itemOf = (photo: LibraryPhoto) => items.value?.get(photoNameKey(cloudFileName(photo)));

  const categories = shallowRef<readonly AlbumCategory[]>([]);
  const categoriesStatus = ref<LoadStatus>('idle');
  const categoriesMessage = ref<string | null>(null);

  async function loadCategories(id: number | undefined) {
    // Emptied before the request, so that the previous album's categories don't show while the new
    // ones load.
    categories.value = [];
    categoriesMessage.value = null;
    categoriesStatus.value = id === undefined ? 'idle' : 'loading';
    if (id === undefined) return;
    const answer = await cloudLink.listAlbumCategories(id);
    // The project may have changed during the request. If album 3 answers after album 5 was
    // opened, the answer is dropped, and the call for 5 sets the status.
    if (id !== albumId.value) return;
    categories.value = answer.items;
    categoriesStatus.value = answer.ok ? 'ready' : 'error';
    categoriesMessage.value = answer.ok ? null : answer.message;
  }
  // Immediate, because an album may already be open when the gallery is set up.
  watch(albumId, loadCategories, { immediate: true });

  return {
    albumId,
    isCloudWorkbench,
    progress,
    categories,
    categoriesStatus,
    categoriesMessage,
    photoCloudState: ({ id }: LibraryPhoto) => states.value.get(id),
    itemOf,
    metaMarkCounts: computed(() => {
      // Counts cover the whole library, not the filtered view; a photo both rejected and hidden
      // counts in both.
      const found = library.photos.map(itemOf);
      return {
        rejected: found.filter((item) => item?.rejected).length,
        hidden: found.filter((item) => item?.hidden).length,
      };
    }),

    async handleSyncNow() {
      if (!progress.value.boundHere) return;
      await syncOriginals();
      await workspace.syncCloudProjectsFromAlbums();
    },
  };
}
