import { clamp } from './clamp';
import type { CropRect } from './editor-types';
import { isRecord } from './is-record';
import type { Rect, Size } from './rect';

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

const DEFAULT_WATERMARK_MARGIN = 0.03;

export function defaultExportWatermark(): ExportWatermark {
  return {
    enabled: false,
    imagePath: null,
    opacity: 0.85,
    scale: 0.12,
    position: 'bottom-right',
    margin: DEFAULT_WATERMARK_MARGIN,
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

export const WATERMARK_STORAGE_KEY = 'pellux-studio.export-watermark.v1';

type WatermarkOffsets = { offsetX: number; offsetY: number };

/** Where a preset puts the logo; an unknown position counts as bottom right. */
export function watermarkPresetOffsets(
  position: WatermarkPosition,
  margin = DEFAULT_WATERMARK_MARGIN,
): WatermarkOffsets {
  const near = Math.min(0.45, 2.5 * clamp(margin, 0, 0.2));
  const far = 1 - near;
  if (position === 'center') return { offsetX: 0.5, offsetY: 0.5 };
  return {
    offsetX: position === 'top-left' || position === 'bottom-left' ? near : far,
    offsetY: position === 'top-left' || position === 'top-right' ? near : far,
  };
}

/** Whatever is unusable in the stored record takes its default; the logo always has a place afterwards. */
export function parseExportWatermark(stored: unknown): ExportWatermark {
  const defaults = defaultExportWatermark();
  if (!isRecord(stored)) return defaults;
  const { imagePath, position, offsetX, offsetY } = stored;
  const number = (key: 'opacity' | 'scale' | 'margin') =>
    Number.isFinite(stored[key]) ? (stored[key] as number) : defaults[key];
  const watermark: ExportWatermark = {
    enabled: Boolean(stored.enabled),
    imagePath: typeof imagePath === 'string' ? imagePath : null,
    opacity: number('opacity'),
    scale: number('scale'),
    position: WATERMARK_POSITIONS.find(({ id }) => id === position)?.id ?? defaults.position,
    margin: number('margin'),
    offsetX: null,
    offsetY: null,
  };
  const placed = Number.isFinite(offsetX) && Number.isFinite(offsetY);
  return {
    ...watermark,
    ...(placed
      ? ({ offsetX, offsetY } as WatermarkOffsets)
      : watermarkPresetOffsets(watermark.position, watermark.margin)),
  };
}

/** A logo never gets smaller or larger than this, whatever was asked for. */
const MIN_SCALE = 0.02;
const MAX_SCALE = 0.7;
/** Of the picture's height, for tall logos. */
const MAX_HEIGHT = 0.45;

/** The logo's place on a finished picture, in whole pixels of it. */
export function watermarkRect(
  picture: Size,
  logo: Size,
  watermark: Pick<ExportWatermark, 'scale' | 'position' | 'margin' | 'offsetX' | 'offsetY'>,
): Rect {
  const wanted = clamp(watermark.scale, MIN_SCALE, MAX_SCALE) * Math.min(picture.width, picture.height);
  const share = Math.min(wanted / logo.width, (MAX_HEIGHT * picture.height) / logo.height);
  const width = Math.max(1, Math.round(share * logo.width));
  const height = Math.max(1, Math.round(share * logo.height));
  const preset = watermarkPresetOffsets(watermark.position, watermark.margin);
  const placed = (offset: number | null, fallback: number) => clamp(offset ?? fallback, 0, 1);
  return {
    x: Math.round(placed(watermark.offsetX, preset.offsetX) * (picture.width - width)),
    y: Math.round(placed(watermark.offsetY, preset.offsetY) * (picture.height - height)),
    width,
    height,
  };
}
