import { defaultGeometry } from '#shared/editor-types';
import type { ExportImageFormat } from '#shared/export-types';
import { failureText } from '../../lib/failure-text';
import { useBatchExportStore } from '../batch-export';
import { useLibraryStore } from '../library';
import { counters } from './counters';
import { editedPhoto, liveParams } from './live-edit';
import { displayGeometry } from './render';
import { state } from './state';
import { activeWatermark } from './watermark';

export interface ExportImageOptions {
  /** With a watermark: a second file without it. */
  alsoExportClean?: boolean;
  /** Without a folder the user is asked. */
  destDir?: string;
  suggestedFileName?: string;
}

/** What became of it is in the state: a path in `lastExportPath` when a file was written. */
export async function exportImage(
  format: ExportImageFormat,
  quality: number,
  { alsoExportClean = false, destDir, suggestedFileName }: ExportImageOptions = {},
) {
  const photo = editedPhoto();
  const params = liveParams();
  if (!photo || !params || state.exportStatus === 'exporting') return;
  state.exportStatus = 'exporting';
  state.exportError = null;
  state.lastExportPath = null;

  const name = photo.name.trim() || photo.path.split(/[\\/]/).pop() || '导出_1张';
  const watermark = activeWatermark();
  // What the user sees: a crop counts once it is confirmed.
  const geometry = displayGeometry() ?? defaultGeometry();
  const previewSessionId = counters.previewSessionId ?? undefined;
  try {
    const savedPath = await useBatchExportStore().trackSingleExport(name, photo.path, () =>
      api.editor.exportImage(
        params,
        geometry,
        format,
        quality,
        watermark,
        alsoExportClean && watermark !== undefined,
        destDir,
        suggestedFileName ?? name,
        previewSessionId,
      ),
    );
    state.exportStatus = 'idle';
    if (!savedPath) return;
    state.lastExportPath = savedPath;
    console.info('[editor] exportImage: saved to', savedPath);
    useLibraryStore().markExported(photo.id);
  } catch (failure) {
    state.exportStatus = 'error';
    state.exportError = failureText(failure, '导出失败');
    console.error('[editor] exportImage failed:', state.exportError);
  }
}
