import {
  WATERMARK_STORAGE_KEY,
  WATERMARK_TOO_LARGE_MESSAGE,
  defaultExportWatermark,
  parseExportWatermark,
  watermarkPresetOffsets,
  type ExportWatermark,
  type WatermarkPosition,
} from '#shared/export-watermark';
import { isRecord } from '#shared/is-record';
import { failureText } from '../../lib/failure-text';
import { loadStored, store } from '../../lib/stored-value';
import { showToast } from '../../lib/toast';
import { state } from './state';

export function loadExportWatermark(): ExportWatermark {
  const what = '[editor] failed to load the watermark settings';
  return parseExportWatermark(loadStored(WATERMARK_STORAGE_KEY, what, isRecord));
}

export function persistExportWatermark(watermark: ExportWatermark) {
  store(WATERMARK_STORAGE_KEY, '[editor] failed to persist the watermark settings', () => watermark);
}

export function patchExportWatermark(patch: Partial<ExportWatermark>) {
  state.exportWatermark = { ...state.exportWatermark, ...patch };
  persistExportWatermark(state.exportWatermark);
}

export function applyWatermarkPreset(position: WatermarkPosition) {
  patchExportWatermark({ position, ...watermarkPresetOffsets(position, state.exportWatermark.margin) });
}

export function resetExportWatermark() {
  state.watermarkPreviewDataUrl = null;
  patchExportWatermark(defaultExportWatermark());
}

/** A logo that isn't stored yet, or none. */
export function showWatermark(dataUrl: string | null) {
  state.watermarkPreviewDataUrl = dataUrl;
}

export function clearWatermarkImage() {
  state.watermarkPreviewDataUrl = null;
  patchExportWatermark({ imagePath: null });
}

/** The logo for the export that begins now. Who has forgotten to choose one must not take it for there. */
export function activeWatermark(): ExportWatermark | undefined {
  const { enabled, imagePath } = state.exportWatermark;
  if (!enabled) return undefined;
  if (imagePath?.trim()) return state.exportWatermark;
  showToast('还没有选择水印图片，这次导出不带水印', { duration: 8000 });
  return undefined;
}

/** Answers the logo as a data URL. */
export async function ensureWatermarkPreview(): Promise<string | null> {
  const { imagePath } = state.exportWatermark;
  if (!imagePath?.trim()) return (state.watermarkPreviewDataUrl = null);
  if (state.watermarkPreviewDataUrl) return state.watermarkPreviewDataUrl;
  if (!api.editor.readWatermarkDataUrl) return null;
  const dataUrl = await api.editor.readWatermarkDataUrl(imagePath.trim()).catch(() => null);
  // Another logo may have been chosen meanwhile.
  if (imagePath !== state.exportWatermark.imagePath) return ensureWatermarkPreview();
  return (state.watermarkPreviewDataUrl = dataUrl);
}

/** Answers the chosen file's path. */
export async function pickWatermarkImage(): Promise<string | null> {
  if (!api.editor.pickWatermarkImage) {
    console.error('[editor] the bridge has no pickWatermarkImage');
    state.syncStatusMessage = '选图接口不可用：请完全退出并重新启动应用后再试（preload 需重启）';
    return null;
  }
  try {
    const answer = await api.editor.pickWatermarkImage();
    const picked = typeof answer === 'string' ? { ok: true as const, path: answer } : answer;
    if (!picked) return null;
    if (picked.ok) {
      await adoptImage(picked);
      return picked.path;
    }
    state.syncStatusMessage =
      picked.reason === 'too_large'
        ? (picked.message ?? WATERMARK_TOO_LARGE_MESSAGE)
        : `选择水印图片失败：${picked.message ?? '未知错误'}`;
  } catch (failure) {
    const message = failureText(failure, '未知错误');
    console.error('[editor] pickWatermarkImage failed:', message);
    state.syncStatusMessage = `选择水印图片失败：${message}`;
  }
  return null;
}

async function adoptImage({ path, dataUrl }: { path: string; dataUrl?: string }) {
  const { position, margin, offsetX, offsetY } = state.exportWatermark;
  const preset = watermarkPresetOffsets(position, margin);
  state.watermarkPreviewDataUrl = dataUrl || null;
  patchExportWatermark({
    imagePath: path,
    enabled: true,
    offsetX: offsetX ?? preset.offsetX,
    offsetY: offsetY ?? preset.offsetY,
  });
  state.syncStatusMessage = (await ensureWatermarkPreview())
    ? '已选择水印图片'
    : '已选择水印图片（预览加载失败，请重启应用后再试）';
}
