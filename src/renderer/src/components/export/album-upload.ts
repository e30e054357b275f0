import { computed } from 'vue';
import type { CloudLinkBinding } from '#shared/cloud-link-types';
import { fileNameOf } from '#shared/photo-files';
import { useCloudLinkStore } from '../../stores/cloud-link';
import { useWorkspaceStore } from '../../stores/workspace';
import { showToast } from '../../ui';

export interface ExportedPhoto {
  sourcePath: string;
  /** The file with the watermark, when there is one. */
  destPath: string;
  cleanPath?: string | null;
}

/** Sending exported files to the bound album. Its folder for finished photos takes those without a watermark. */
export function useAlbumUpload() {
  const cloudLink = useCloudLinkStore();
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
    return {
      destDir: (albumId !== null && cloudLink.snapshot?.retouchedDir) || undefined,

      async upload(photos: readonly ExportedPhoto[]) {
        if (albumId === null || photos.length === 0) return;
        const obstacle = cloudLink.whatKeepsFrom(albumId);
        if (obstacle) {
          showToast(`${obstacle}，本次导出没有回传`, { tone: 'error', duration: 8000 });
          return;
        }
        const jobs = photos.map(({ sourcePath, destPath, cleanPath }) => ({
          localPath: cleanPath ?? destPath,
          originalFileName: fileNameOf(sourcePath),
        }));
        const isComplete = await cloudLink.uploadExportedPaths(jobs);
        if (!isComplete) showToast(cloudLink.message ?? '上传失败', { tone: 'error', duration: 8000 });
      },
    };
  }

  return { album, isOn, plan };
}
