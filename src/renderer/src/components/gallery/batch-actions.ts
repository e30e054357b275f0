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

  const photos = computed(() =>
    library.batchSelectedIds
      .map((id) => library.photosById.get(id))
      .filter((photo): photo is LibraryPhoto => photo !== undefined && !photo.missing),
  );
  const notUploaded = computed(() => photos.value.filter((photo) => album.stateOf(photo) !== 'uploaded'));
  const hasPhotos = computed(() => photos.value.length > 0);
  const canMark = computed(() => hasPhotos.value && !cloudLink.busy);
  const canMove = computed(() => canMark.value && album.categories.value.length > 0);
  // Another bound album belongs to another client.
  const canUpload = computed(() => album.progress.value.boundHere && notUploaded.value.length > 0);
  const fileNames = () => photos.value.map(cloudFileName);

  return {
    hasPhotos,
    canMark,
    canMove,
    canUpload,

    joinRetouch() {
      if (!hasPhotos.value) return;
      const ids = photos.value.map(({ id }) => id);
      if (cloudTask.isCloudTaskContext) cloudTask.setQueueFromPhotoIds(ids);
      else library.selectPhoto(ids[0]);
      workspace.setProjectSubPage('retouch');
    },

    async moveTo({ id }: AlbumCategory) {
      const albumId = album.albumId.value;
      if (!canMove.value || albumId === undefined) return;
      const { message } = await cloudLink.moveToCategory({
        albumId,
        categoryId: id,
        fileNames: fileNames(),
      });
      tell(message);
    },

    /** Never takes a flag away. */
    markPicked() {
      library.setMarks(
        photos.value.map(({ id }) => id),
        { flag: 'pick' },
      );
    },

    async markOnServer(mark: ServerMark) {
      const albumId = album.albumId.value;
      if (!hasPhotos.value || albumId === undefined) return;
      const update = { albumId, fileNames: fileNames(), ...SERVER_MARKS[mark] };
      tell((await cloudLink.batchUpdatePhotoMeta(update)).message);
    },

    exportAndUpload() {
      if (!canUpload.value) return;
      const chosen = notUploaded.value;
      const skipped = photos.value.length - chosen.length;
      library.setBatchSelectedIds(chosen.map(({ id }) => id));
      cloudLink.setExportAndUpload(true);
      if (skipped > 0) tell(`已跳过 ${skipped} 张已回传成片，仅导出其余 ${chosen.length} 张`);
      openExport();
    },
  };
}
