import type { ExportImageFormat, ExportImageRequest } from '#shared/export-types';
import { fileNameOf } from '#shared/photo-files';
import type { ProcessParams } from '#shared/process-params';
import { failureText } from '../../lib/failure-text';
import { showToast } from '../../lib/toast';
import { useBatchExportStore } from '../batch-export';
import { useLibraryStore } from '../library';
import { counters } from './counters';
import { flushCurrentPhotoEdits } from './edit-cache';
import { editedPhoto, liveParams } from './live-edit';
import { cachedPhotoEdit } from './photo-edit-cache';
import { isSameEdit } from './same-edit';
import { state } from './state';
import { activeWatermark } from './watermark';

const FINISHED_QUALITY = 92;

export interface ExportImageOptions {
  /** With a watermark: a second file without it. */
  alsoExportClean?: boolean;
  /** Without a folder the user is asked. */
  destDir?: string;
  suggestedFileName?: string;
}

type Wanted = Pick<
  ExportImageRequest,
  'format' | 'quality' | 'watermark' | 'alsoExportClean' | 'destDir' | 'suggestedFileName'
>;

/** The open photo as it is now, whatever is opened until its file is there. */
const exportLive = (params: ProcessParams, wanted: Wanted) =>
  api.editor.exportImage(
    params,
    state.geometry,
    wanted.format,
    wanted.quality,
    wanted.watermark,
    wanted.alsoExportClean,
    wanted.destDir,
    wanted.suggestedFileName,
    counters.previewSessionId ?? undefined,
    state.autoColorApplied,
    state.aiAesthetic,
  );

/** Answers the written file's path; why there is none is in the state. */
export async function exportImage(
  format: ExportImageFormat,
  quality: number,
  { alsoExportClean = false, destDir, suggestedFileName }: ExportImageOptions = {},
): Promise<string | null> {
  const photo = editedPhoto();
  const params = liveParams();
  if (!photo || !params || state.exportStatus === 'exporting') return null;
  state.exportStatus = 'exporting';
  state.exportError = null;
  state.lastExportPath = null;

  const name = photo.name.trim() || fileNameOf(photo.path) || '导出_1张';
  const watermark = activeWatermark();
  try {
    const savedPath = await useBatchExportStore().trackSingleExport(name, photo.path, () =>
      exportLive(params, {
        format,
        quality,
        watermark,
        alsoExportClean: alsoExportClean && watermark !== undefined,
        destDir,
        suggestedFileName: suggestedFileName ?? name,
      }),
    );
    state.exportStatus = 'idle';
    if (!savedPath) return null;
    state.lastExportPath = savedPath;
    console.info('[editor] exportImage: saved to', savedPath);
    useLibraryStore().markExported(photo.id);
    return savedPath;
  } catch (failure) {
    state.exportStatus = 'error';
    state.exportError = failureText(failure, '导出失败');
    console.error('[editor] exportImage failed:', state.exportError);
    return null;
  }
}

export interface FinishedFile {
  path: string;
  /** Whether the photo is still open, with the same edit. */
  isCurrent(): boolean;
}

/**
 * The open photo for the album's viewers: without the user's watermark, and beside whatever else is exported. It has no
 * row in the list of exports, since whoever sends it tells how far it is.
 */
export async function exportFinished(destDir: string): Promise<FinishedFile> {
  const photo = editedPhoto();
  const params = liveParams();
  if (!photo || !params) throw new Error('照片还没有打开，请稍后再试');
  flushCurrentPhotoEdits();
  const exported = cachedPhotoEdit(photo.id);
  // Also while the same photo is opened anew, such as in another size.
  const isCurrent = () => {
    flushCurrentPhotoEdits();
    return state.photo?.id === photo.id && isSameEdit(exported, cachedPhotoEdit(photo.id));
  };
  let warnings: string[] = [];
  const stopFollowing = api.editor.onExportProgress?.((event) => {
    if (event.sourcePath === photo.path) warnings = event.warnings ?? warnings;
  });
  try {
    const path = await exportLive(params, {
      format: 'jpeg',
      quality: FINISHED_QUALITY,
      alsoExportClean: false,
      destDir,
      suggestedFileName: photo.name,
    });
    if (!path) throw new Error('导出失败');
    useLibraryStore().markExported(photo.id);
    if (warnings.length > 0) showToast(`「${photo.name}」${warnings.join('；')}`, { duration: 8000 });
    return { path, isCurrent };
  } finally {
    stopFollowing?.();
  }
}
