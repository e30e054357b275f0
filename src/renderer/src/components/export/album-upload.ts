import { computed } from 'vue';
import type { CloudLinkBinding } from '#shared/cloud-link-types';
import { fileNameOf } from '#shared/photo-files';
import { useCloudLinkStore } from '../../stores/cloud-link';
import { useLibraryStore } from '../../stores/library';
import { useWorkspaceStore } from '../../stores/workspace';
import { showToast } from '../../ui';
import { nameInAlbum } from './names-in-album';

export interface ExportedPhoto {
  sourcePath: string;
  /** The file with the watermark, when there is one. */
  destPath: string;
  cleanPath?: string | null;
}

/** Sending exported files to the bound album. Its folder for finished photos takes those without a watermark. */
export function useAlbumUpload() {
  const cloudLink = useCloudLinkStore();
  const library = useLibraryStore();
  const workspace = useWorkspaceStore();

  /** None for an album's project while another album is bound: that one is another client's. */
  const album = computed<CloudLinkBinding | null>(() => {
    const project = workspace.activeProject;
    const isForeign = project?.kind === 'cloud' && project.cloudAlbumId !== cloudLink.binding?.albumId;
    return isForeign ? null : cloudLink.binding;
  });
  const isOn = computed(() => cloudLink.exportAndUpload && album.value !== null);

  /** Asked before the export: where its files go, and how they go up afterwards. */
  function plan() {
    const albumId = isOn.value ? album.value!.albumId : null;
    const { photos: known } = library;
    // An album's own photos have their numbers in their names.
    const hasOwnNames = workspace.activeProject?.kind === 'cloud';
    return {
      destDir: (albumId !== null && cloudLink.snapshot?.retouchedDir) || undefined,

      async upload(photos: readonly ExportedPhoto[]) {
        if (albumId === null || photos.length === 0) return;
        const obstacle = cloudLink.whatKeepsFrom(albumId);
        if (obstacle) {
          showToast(`${obstacle}，本次导出没有回传`, { tone: 'error', duration: 8000 });
          return;
        }
        const byPath = new Map(known.map((photo) => [photo.path, photo]));
        const sources = photos.map(({ sourcePath: path }) => byPath.get(path) ?? { path });
        const names = hasOwnNames
          ? sources.map(({ path }) => fileNameOf(path))
          : nameInAlbum(albumId, sources);
        const jobs = photos.map(({ destPath, cleanPath }, index) => ({
          localPath: cleanPath ?? destPath,
          originalFileName: names[index],
        }));
        const isComplete = await cloudLink.uploadExportedPaths(jobs);
        if (!isComplete) showToast(cloudLink.message ?? '上传失败', { tone: 'error', duration: 8000 });
      },
    };
  }

  return { album, isOn, plan };
}
