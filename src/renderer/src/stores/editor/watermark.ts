import {
  defaultExportWatermark,
  type ExportWatermark,
  type WatermarkPosition,
} from '#shared/export-watermark';

export function loadExportWatermark(): ExportWatermark {
  return defaultExportWatermark();
}

export function patchExportWatermark(_patch: Partial<ExportWatermark>) {}

export function applyWatermarkPreset(_position: WatermarkPosition) {}

export function resetExportWatermark() {}

export function clearWatermarkImage() {}

/** Answers the logo as a data URL. */
export async function ensureWatermarkPreview(): Promise<string | null> {
  return null;
}

/** Answers the chosen file's path. */
export async function pickWatermarkImage(): Promise<string | null> {
  return null;
}
