import { computed } from 'vue';
import { photoNameKey } from '#shared/album-photo-names';
import type { CloudLinkBinding } from '#shared/cloud-link-types';
import type { LibraryPhoto } from '#shared/library-types';
import { cloudFileName, isCopyInAlbum } from '../../stores/album-progress';
import { useBatchExportStore } from '../../stores/batch-export';
import { useCloudLinkStore } from '../../stores/cloud-link';
import { useEditorStore } from '../../stores/editor';
import { useLibraryStore } from '../../stores/library';
import { byPath } from '../../stores/library/merge';
import { useWorkspaceStore } from '../../stores/workspace';
import { askConfirm, showToast } from '../../ui';
import { copiesOfOriginals, takeNamesInAlbum } from '../../utils/names-in-album';

export interface ExportedPhoto {
  sourcePath: string;
  /** The file with the watermark, when there is one. */
  destPath: string;
  cleanPath?: string | null;
}

/** Sending exported files to the bound album. Its folder for finished photos takes those without a watermark. */
export function useAlbumUpload() {
  const cloudLink = useCloudLinkStore();
  const exports = useBatchExportStore();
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

  /** Up to which of the album's changes it is known what others have sent. */
  let seenChange: number | undefined;
  /** What others have sent since the album was opened. Without an answer, what is known holds. */
  async function lookForOthers() {
    if (!album.value) return;
    const answer = await cloudLink.loadPhotoMeta(album.value.albumId, { changesOnly: true });
    if (answer.ok) seenChange = answer.lastChange;
  }

  /**
   * The album keeps one finished picture of each photo. False when the user would rather not put this machine's in the
   * place of those that others have retouched.
   */
  async function agreesToReplace(photos: readonly LibraryPhoto[]): Promise<boolean> {
    if (!isOn.value) return true;
    const known = cloudLink.photoMetaMap(album.value!.albumId);
    const replaces = (photo: LibraryPhoto) =>
      !isCopyInAlbum(photo) && known.get(photoNameKey(cloudFileName(photo)))?.isFromOther;
    const count = photos.filter(replaces).length;
    return (
      count === 0 ||
      askConfirm({
        title: '替换其他机器回传的成片？',
        text: [
          `相册「${album.value!.albumName}」中，所选照片有 ${count} 张的成片来自其他机器，继续会用本机导出的版本替换它们。`,
          '只想导出到本机时，请先取消勾选「导出并上传到云相册」。',
        ].join('\n'),
        action: '导出并替换',
        danger: true,
      })
    );
  }

  /** Asked before the export: where its files go, and how they go up afterwards. */
  function plan() {
    const target = isOn.value ? album.value! : null;
    const { photos: known } = library;
    const changes = target ? editor.editChangesUntilNow() : 0;
    return {
      destDir: (target && cloudLink.snapshot?.retouchedDir) || undefined,

      async upload(exported: readonly ExportedPhoto[], jobId?: string) {
        if (!target || exported.length === 0) return;
        const { albumId, downloadDir: folder } = target;
        const obstacle = cloudLink.whatKeepsFrom(albumId);
        if (obstacle) {
          showToast(`${obstacle}，本次导出没有回传`, { tone: 'error', duration: 8000 });
          return;
        }
        const listed = byPath(known);
        const present = known.filter(({ missing }) => !missing);
        const copies = copiesOfOriginals({ albumId, folder }, present);
        const photos = exported.filter(({ sourcePath }) => !copies.has(sourcePath));
        tellOfCopies(exported.length - photos.length, jobId);
        if (photos.length === 0) return;
        const sources = photos.map(({ sourcePath: path }) => listed.get(path) ?? { path });
        const names = takeNamesInAlbum({ albumId, folder }, sources);
        const jobs = photos.map(({ destPath, cleanPath }, index) => ({
          localPath: cleanPath ?? destPath,
          originalFileName: names[index],
          ...(seenChange !== undefined && { seenChange }),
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

  function tellOfCopies(count: number, jobId?: string) {
    if (count === 0) return;
    const text = `${count} 张是相册原图的副本，没有回传`;
    if (jobId) exports.addToMessage(jobId, text);
    showToast(text, { duration: 8000 });
  }

  return { album, isOn, lookForOthers, agreesToReplace, plan };
}
