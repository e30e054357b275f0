/*
 * Turns the gallery's batch selection into actions: retouching, sorting into categories, marking
 * locally or on the server, and exporting with upload. Everything derives from the library's
 * selected ids, so the button states and the handlers see the same photos. Handlers check their
 * conditions again before acting, and the answers of server calls are passed on through `tell`.
 */
import { computed } from 'vue';
import type { AlbumCategory } from '#shared/cloud-album-types';
import type { LibraryPhoto } from '#shared/library-types';
import { useCloudLinkStore } from '../../stores/cloud-link';
import { useCloudTaskStore } from '../../stores/cloud-task';
import { useLibraryStore } from '../../stores/library';
import { useWorkspaceStore } from '../../stores/workspace';
import { cloudFileName } from '../../stores/album-progress';
import type { GalleryAlbum } from './cloud-album';

type ServerMark = 'rejected' | 'hidden' | 'clear';

/**
 * A `hidden` mark carries no `rejected` field, so that update says nothing about rejection. The
 * other two set both fields, so rejecting a photo also unhides it.
 */
const SERVER_MARKS: Record<ServerMark, { rejected?: boolean; hidden: boolean }> = {
  rejected: { rejected: true, hidden: false },
  hidden: { hidden: true },
  clear: { rejected: false, hidden: false },
};

/** What the gallery does with all chosen photos at once, in the order in which they were chosen. */
export function useBatchActions(
  album: GalleryAlbum,
  { tell, openExport }: { tell: (text: string) => void; openExport: () => void },
) {
  const library = useLibraryStore();
  const workspace = useWorkspaceStore();
  const cloudLink = useCloudLinkStore();
  const cloudTask = useCloudTaskStore();

  // Mapping over the ids keeps the order of choosing. Ids that the library doesn't know and photos
  // marked missing drop out, so this list can be shorter than the selection.
  const batchSelectedPhotos = computed(() =>
    library.batchSelectedIds
      .map((id) => library.photosById.get(id))
      .filter((photo): photo is LibraryPhoto => photo !== undefined && !photo.missing),
  );
  // A photo without a known cloud state counts as not uploaded and stays a target.
  const batchExportUploadTargets = computed(() =>
    batchSelectedPhotos.value.filter((photo) => album.photoCloudState(photo) !== 'uploaded'),
  );
  const hasPhotos = computed(() => batchSelectedPhotos.value.length > 0);
  const canMark = computed(() => hasPhotos.value && !cloudLink.busy);
  const canBatchMoveCategory = computed(() => canMark.value && album.categories.value.length > 0);
  // Another bound album belongs to another client.
  const canBatchExportUpload = computed(
    () => album.progress.value.boundHere && batchExportUploadTargets.value.length > 0,
  );
  const fileNames = () => batchSelectedPhotos.value.map(cloudFileName);

  return {
    hasPhotos,
    canMark,
    canBatchMoveCategory,
    canBatchExportUpload,

    handleBatchJoinRetouch() {
      if (!hasPhotos.value) return;
      const ids = batchSelectedPhotos.value.map(({ id }) => id);
      // A cloud task queues all the chosen photos; elsewhere only the first one is selected. The
      // guard above ensures that `ids[0]` exists.
      if (cloudTask.isCloudTaskContext) cloudTask.setQueueFromPhotoIds(ids);
      else library.selectPhoto(ids[0]);
      workspace.setProjectSubPage('retouch');
    },

    async handleBatchMoveToCategory({ id }: AlbumCategory) {
      const albumId = album.albumId.value;
      if (!canBatchMoveCategory.value || albumId === undefined) return;
      const { message } = await cloudLink.moveToCategory({
        albumId,
        categoryId: id,
        fileNames: fileNames(),
      });
      tell(message);
    },

    /** Never takes a flag away. */
    handleBatchMarkPick() {
      library.setMarks(
        batchSelectedPhotos.value.map(({ id }) => id),
        { flag: 'pick' },
      );
    },

    async handleBatchMetaMark(mark: ServerMark) {
      const albumId = album.albumId.value;
      if (!hasPhotos.value || albumId === undefined) return;
      const update = { albumId, fileNames: fileNames(), ...SERVER_MARKS[mark] };
      tell((await cloudLink.batchUpdatePhotoMeta(update)).message);
    },

    handleBatchExportUpload() {
      if (!canBatchExportUpload.value) return;
      const chosen = batchExportUploadTargets.value;
      // Both lists derive from the selection, so the difference is taken before the selection is
      // narrowed. With 5 photos chosen and 2 uploaded, 3 stay selected and 2 are reported as
      // skipped.
      const skipped = batchSelectedPhotos.value.length - chosen.length;
      library.setBatchSelectedIds(chosen.map(({ id }) => id));
      // Selection and upload switch are set before the export opens.
      cloudLink.setExportAndUpload(true);
      if (skipped > 0) tell(`已跳过 ${skipped} 张已回传成片，仅导出其余 ${chosen.length} 张`);
      openExport();
    },
  };
}
