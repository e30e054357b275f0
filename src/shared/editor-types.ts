import { clamp } from './clamp';
import { isOneOf } from './is-one-of';
import { isRecord } from './is-record';
import type { Rect, Size } from './rect';

/** Clockwise quarter turns, in degrees. */
const ROTATIONS = [0, 90, 180, 270] as const;
export type Rotation = (typeof ROTATIONS)[number];

/** In fractions (0..1) of the turned and straightened frame. */
export type CropRect = Rect;

/** Applied in this order: rotate, straighten, crop. */
export interface EditGeometry {
  rotation: Rotation;
  /** Fine levelling in degrees; a stored geometry without it reads as 0. */
  straightenDeg: number;
  /** Null is the whole frame. */
  crop: CropRect | null;
  /** The ratio that the crop's corners keep while dragged. */
  aspectPreset: AspectPresetId;
  /** Until the photo's own shape is known: the crop was made on another one. */
  fromOtherPhoto?: true;
}

export const STRAIGHTEN_MIN = -45;
export const STRAIGHTEN_MAX = 45;

/** `ratio` is width to height; null sets none ("original" takes the frame's own). */
export const ASPECT_PRESETS = [
  { id: 'free', label: '自由', ratio: null },
  { id: 'original', label: '原始', ratio: null },
  { id: '1:1', label: '1:1', ratio: 1 },
  { id: '4:3', label: '4:3', ratio: 4 / 3 },
  { id: '3:4', label: '3:4', ratio: 3 / 4 },
  { id: '3:2', label: '3:2', ratio: 3 / 2 },
  { id: '2:3', label: '2:3', ratio: 2 / 3 },
  { id: '16:9', label: '16:9', ratio: 16 / 9 },
  { id: '9:16', label: '9:16', ratio: 9 / 16 },
] as const;
export type AspectPresetId = (typeof ASPECT_PRESETS)[number]['id'];

/** Null for the presets whose ratio depends on the photo, or that have none. */
export const fixedRatioOf = (presetId: AspectPresetId) =>
  ASPECT_PRESETS.find(({ id }) => id === presetId)?.ratio ?? null;

/** The preview's long edge until the preview quality policy chooses one. */
export const DEFAULT_PREVIEW_LONG_EDGE = 1600;
export const HARD_MAX_PREVIEW_LONG_EDGE = 4000;

export const RAW_WB_MODES = [
  'as_shot',
  'auto',
  'daylight',
  'cloudy',
  'shade',
  'tungsten',
  'fluorescent',
  'flash',
] as const;
export type RawWbMode = (typeof RAW_WB_MODES)[number];
export const RAW_WB_MODE_LABELS: Readonly<Record<RawWbMode, string>> = {
  as_shot: '原照设定',
  auto: '自动',
  daylight: '日光',
  cloudy: '阴天',
  shade: '阴影',
  tungsten: '钨丝灯',
  fluorescent: '荧光灯',
  flash: '闪光灯',
};

export const RAW_DENOISE_MODES = ['off', 'auto', 'light', 'medium', 'strong'] as const;
export type RawDenoiseMode = (typeof RAW_DENOISE_MODES)[number];
export const RAW_DENOISE_MODE_LABELS: Readonly<Record<RawDenoiseMode, string>> = {
  off: '关',
  auto: '自动',
  light: '轻',
  medium: '中',
  strong: '强',
};

/** The camera's embedded JPEG, or a development of the raw data. */
export const RAW_DECODE_SOURCES = ['embedded', 'libraw'] as const;
export type RawDecodeSource = (typeof RAW_DECODE_SOURCES)[number];
export const RAW_DECODE_SOURCE_LABELS: Readonly<Record<RawDecodeSource, string>> = {
  embedded: '机内直出',
  libraw: 'RAW 显影',
};

/** How the edit of a RAW photo wants it decoded; absent for every other one. */
export interface PhotoRawChoices {
  rawSource?: RawDecodeSource;
  rawWbMode?: RawWbMode;
  lensCorrect?: boolean;
  rawDenoiseMode?: RawDenoiseMode;
}

/** How a RAW file is decoded; other files take no notice of it. */
export interface RawDecodeOptions {
  rawSource?: RawDecodeSource;
  rawWbMode?: RawWbMode;
  /** Distortion and vignetting. */
  lensCorrect?: boolean;
  denoiseMode?: RawDenoiseMode;
  /** Slider values -1..1, developed into the pixels of the "libraw" source. */
  wbTemperature?: number;
  wbTint?: number;
}

export const RAW_DECODE_DEFAULTS: Readonly<Required<RawDecodeOptions>> = {
  rawSource: 'embedded',
  rawWbMode: 'as_shot',
  lensCorrect: true,
  denoiseMode: 'off',
  wbTemperature: 0,
  wbTint: 0,
};

export const isRawWbMode = (value: unknown): value is RawWbMode => isOneOf(RAW_WB_MODES, value);
export const isRawDenoiseMode = (value: unknown): value is RawDenoiseMode =>
  isOneOf(RAW_DENOISE_MODES, value);
export const isRawDecodeSource = (value: unknown): value is RawDecodeSource =>
  isOneOf(RAW_DECODE_SOURCES, value);

export function defaultGeometry(): EditGeometry {
  return { rotation: 0, straightenDeg: 0, crop: null, aspectPreset: 'free' };
}

/** Whatever is unusable in a stored geometry takes its default. */
export function parseGeometry(stored: unknown): EditGeometry {
  const { rotation, straightenDeg, crop, aspectPreset, fromOtherPhoto } = isRecord(stored) ? stored : {};
  return {
    rotation: isOneOf(ROTATIONS, rotation) ? rotation : 0,
    straightenDeg: Number.isFinite(straightenDeg) ? clampStraightenDeg(straightenDeg as number) : 0,
    crop: isCrop(crop) ? crop : null,
    aspectPreset: ASPECT_PRESETS.find(({ id }) => id === aspectPreset)?.id ?? 'free',
    ...(fromOtherPhoto === true && { fromOtherPhoto }),
  };
}

const isCrop = (stored: unknown): stored is CropRect =>
  isRecord(stored) &&
  [stored.x, stored.y].every(Number.isFinite) &&
  [stored.width, stored.height].every((side) => Number.isFinite(side) && (side as number) > 0);

export function clampStraightenDeg(deg: number): number {
  return clamp(deg, STRAIGHTEN_MIN, STRAIGHTEN_MAX);
}

/** The frame after rotation and straightening: the box around the turned picture. */
export function rotatedDimensions(
  width: number,
  height: number,
  rotation: Rotation,
  straightenDeg = 0,
): Size {
  const turned = rotation === 90 || rotation === 270;
  const base = turned ? { width: height, height: width } : { width, height };
  if (!straightenDeg) return base;
  const angle = (straightenDeg * Math.PI) / 180;
  const cos = Math.abs(Math.cos(angle));
  const sin = Math.abs(Math.sin(angle));
  return {
    width: Math.max(1, Math.ceil(base.width * cos + base.height * sin)),
    height: Math.max(1, Math.ceil(base.width * sin + base.height * cos)),
  };
}

/** The largest centred crop of the ratio (width to height). */
export function centeredCropForAspect(frameWidth: number, frameHeight: number, ratio: number): CropRect {
  const wider = ratio > frameWidth / frameHeight;
  const width = wider ? 1 : (frameHeight * ratio) / frameWidth;
  const height = wider ? frameWidth / ratio / frameHeight : 1;
  return { x: (1 - width) / 2, y: (1 - height) / 2, width, height };
}
