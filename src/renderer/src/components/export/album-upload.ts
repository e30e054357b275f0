import { computed } from 'vue';
import { photoNameKey } from '#shared/album-photo-names';
import type { CloudLinkBinding } from '#shared/cloud-link-types';
import { fileNameOf } from '#shared/photo-files';
import { useCloudLinkStore } from '../../stores/cloud-link';
import { useLibraryStore } from '../../stores/library';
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
    const names = albumId === null ? null : namesInAlbum(library.photos.map(({ path }) => path));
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
          originalFileName: names?.get(sourcePath) ?? fileNameOf(sourcePath),
        }));
        const isComplete = await cloudLink.uploadExportedPaths(jobs);
        if (!isComplete) showToast(cloudLink.message ?? '上传失败', { tone: 'error', duration: 8000 });
      },
    };
  }

  return { album, isOn, plan };
}

/**
 * By path. Two cameras may have named their photos alike, and a photo takes the place of the one with its name in the
 * album. The whole project decides, so that a photo that is sent again later finds its own place.
 */
export function namesInAlbum(paths: readonly string[]): Map<string, string> {
  const taken = new Set(paths.map((path) => photoNameKey(fileNameOf(path))));
  const given = new Set<string>();
  const names = new Map<string, string>();
  for (const path of [...paths].sort()) {
    const own = fileNameOf(path);
    let name = own;
    if (given.has(photoNameKey(own))) {
      for (let number = 2; taken.has(photoNameKey(name)); number++) {
        name = own.replace(/(\.[^.]*)?$/, `-${number}$1`);
      }
      taken.add(photoNameKey(name));
    }
    given.add(photoNameKey(own));
    names.set(path, name);
  }
  return names;
}
