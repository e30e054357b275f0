import type { CropRect } from './editor-types';

/** In the panels' order. */
export const WATERMARK_POSITIONS = [
  { id: 'bottom-right', label: '右下' },
  { id: 'bottom-left', label: '左下' },
  { id: 'top-right', label: '右上' },
  { id: 'top-left', label: '左上' },
  { id: 'center', label: '居中' },
] as const;
export type WatermarkPosition = (typeof WATERMARK_POSITIONS)[number]['id'];

/** The logo laid over exported photos; one record serves single and batch exports. */
export interface ExportWatermark {
  enabled: boolean;
  imagePath: string | null;
  /** Multiplies the logo's own alpha. */
  opacity: number;
  /** The logo's width as a share of the exported photo's short edge. */
  scale: number;
  /** The preset chosen last; the offsets say where the logo is. */
  position: WatermarkPosition;
  /** How far the presets keep from the edges. */
  margin: number;
  /** 0..1 of the width that the logo leaves free: 0 flush left, 1 flush right. Null until first placed. */
  offsetX: number | null;
  /** The same in the height, from the top. */
  offsetY: number | null;
}

export function defaultExportWatermark(): ExportWatermark {
  return {
    enabled: false,
    imagePath: null,
    opacity: 0.85,
    scale: 0.12,
    position: 'bottom-right',
    margin: 0.03,
    offsetX: null,
    offsetY: null,
  };
}

export const WATERMARK_TOO_LARGE_MESSAGE = '暂时只支持导入10M以内的图片';

/** A bare text is the picked path; null: the dialog was dismissed. */
export type WatermarkPickResult =
  | string
  | { ok: true; path: string; dataUrl?: string }
  | { ok: false; reason: 'too_large' | 'error'; message?: string }
  | null;

/** In fractions (0..1) of the logo's width and height. */
export type WatermarkCropRect = CropRect;

export type WatermarkCropResult =
  { ok: true; path: string; dataUrl: string } | { ok: false; message?: string };
