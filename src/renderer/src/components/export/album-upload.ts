import { computed } from 'vue';
import type { CloudLinkBinding } from '#shared/cloud-link-types';
import { useCloudLinkStore } from '../../stores/cloud-link';
import { useEditorStore } from '../../stores/editor';
import { useLibraryStore } from '../../stores/library';
import { byPath } from '../../stores/library/merge';
import { useWorkspaceStore } from '../../stores/workspace';
import { showToast } from '../../ui';
import { takeNamesInAlbum } from '../../utils/names-in-album';

export interface ExportedPhoto {
  sourcePath: string;
  /** The file with the watermark, when there is one. */
  destPath: string;
  cleanPath?: string | null;
}

/** Sending exported files to the bound album. Its folder for finished photos takes those without a watermark. */
export function useAlbumUpload() {
  const cloudLink = useCloudLinkStore();
  const editor = useEditorStore();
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
    const target = isOn.value ? album.value! : null;
    const { photos: known } = library;
    const changes = target ? editor.editChangesUntilNow() : 0;
    return {
      destDir: (target && cloudLink.snapshot?.retouchedDir) || undefined,

      async upload(photos: readonly ExportedPhoto[]) {
        if (!target || photos.length === 0) return;
        const { albumId, downloadDir: folder } = target;
        const obstacle = cloudLink.whatKeepsFrom(albumId);
        if (obstacle) {
          showToast(`${obstacle}，本次导出没有回传`, { tone: 'error', duration: 8000 });
          return;
        }
        const sent = byPath(known);
        const sources = photos.map(({ sourcePath: path }) => sent.get(path) ?? { path });
        const names = takeNamesInAlbum({ albumId, folder }, sources);
        const jobs = photos.map(({ destPath, cleanPath }, index) => ({
          localPath: cleanPath ?? destPath,
          originalFileName: names[index],
        }));
        library.markSent(
          sources.flatMap((photo) => ('id' in photo ? [photo.id] : [])),
          changes,
        );
        const isComplete = await cloudLink.uploadExportedPaths(jobs);
        if (!isComplete) showToast(cloudLink.message ?? '上传失败', { tone: 'error', duration: 8000 });
      },
    };
  }

  return { album, isOn, plan };
}
