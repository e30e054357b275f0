import type { ColorGradeParams } from './process-params';

/** Most layers per photo. */
export const LOCAL_ADJUSTMENT_MAX_LAYERS = 8;

/** A fraction of the picture's shorter edge, like every radius of a manual mask. */
export const DEFAULT_BRUSH_RADIUS = 0.04;

export const LOCAL_MASK_PROVIDER_LABELS = {
  subject: '主体',
  background: '背景',
  sky: '天空',
  'all-skin': '全部皮肤',
  'face-skin': '面部皮肤',
  lips: '嘴唇',
  iris: '眼瞳',
  sam: '点选物体',
  brush: '画笔',
  'linear-gradient': '线性渐变',
  'radial-gradient': '径向渐变',
  'color-range': '颜色范围',
  'luminance-range': '亮度范围',
} as const;

export type LocalMaskProviderId = keyof typeof LOCAL_MASK_PROVIDER_LABELS;

export const MANUAL_MASK_PROVIDERS = [
  'brush',
  'linear-gradient',
  'radial-gradient',
  'color-range',
  'luminance-range',
] as const satisfies readonly LocalMaskProviderId[];

export type ManualMaskProviderId = (typeof MANUAL_MASK_PROVIDERS)[number];

/** Shared by all readers: copy it before changing anything. */
export const LOCAL_GRADE_DEFAULTS = {
  exposure: 0,
  contrast: 0,
  highlights: 0,
  shadows: 0,
  whites: 0,
  blacks: 0,
  temperature: 0,
  tint: 0,
  vibrance: 0,
  saturation: 0,
  texture: 0,
  clarity: 0,
  dehaze: 0,
  hslSaturation: 0,
  hslLightness: 0,
  hslBandHue: [0, 0, 0, 0, 0, 0, 0, 0],
  hslBandSaturation: [0, 0, 0, 0, 0, 0, 0, 0],
  hslBandLightness: [0, 0, 0, 0, 0, 0, 0, 0],
} satisfies Partial<ColorGradeParams>;

/** One layer's grade: the same names and scales as the global edit. */
export type LocalGradeParams = Pick<ColorGradeParams, keyof typeof LOCAL_GRADE_DEFAULTS>;

export const LOCAL_GRADE_KEYS = Object.keys(LOCAL_GRADE_DEFAULTS) as (keyof LocalGradeParams)[];

/** A place in the un-rotated preview: 0..1 from its left and its top edge. */
export interface MaskPoint {
  x: number;
  y: number;
}

export interface SamPoint extends MaskPoint {
  /** 1 marks a point inside the wanted region, 0 a point to leave out. */
  label: 0 | 1;
}

export interface BrushStroke {
  /** Takes coverage away instead of painting it. */
  erase: boolean;
  points: MaskPoint[];
}

export interface BrushMask {
  kind: 'brush';
  /** One for all strokes. */
  radius: number;
  strokes: BrushStroke[];
}

export interface LinearMask {
  kind: 'linear';
  /** Where the mask is 0. */
  x0: number;
  y0: number;
  /** Where it reaches 1. */
  x1: number;
  y1: number;
}

export interface RadialMask {
  kind: 'radial';
  cx: number;
  cy: number;
  /** Radius of the full effect. */
  inner: number;
  /** Radius where the effect ends. */
  outer: number;
}

export interface ColorRangeMask {
  kind: 'color-range';
  /** Degrees, 0 to 360. */
  hue: number;
  /** Tolerance to both sides, in degrees. */
  hueRange: number;
  satMin: number;
  satMax: number;
  valMin: number;
  valMax: number;
}

export interface LuminanceRangeMask {
  kind: 'luminance-range';
  center: number;
  range: number;
  softness: number;
}

export type ManualMask = BrushMask | LinearMask | RadialMask | ColorRangeMask | LuminanceRangeMask;

export type RadialBlurMode = 'spin' | 'zoom';

export const LOCAL_RADIAL_BLUR_DEFAULTS = {
  amount: 0,
  mode: 'spin',
} as const satisfies { amount: number; mode: RadialBlurMode };

export interface LocalAdjustmentLayer {
  id: string;
  name: string;
  enabled: boolean;
  providerId: LocalMaskProviderId;
  /** 0..1, scales the mask. */
  opacity: number;
  radialBlurAmount: number;
  radialBlurMode: RadialBlurMode;
  params: LocalGradeParams;
  /** "idle" for a new layer. */
  maskStatus?: string;
  maskError?: string;
  /** Of "sam" layers only. Never empty. */
  samPoints?: SamPoint[];
  /** Names the computed mask of a "sam" layer. */
  maskArtifactId?: string;
  /** Of layers with a manual provider only. */
  manualMask?: ManualMask;
}

export const isLocalGradeIdentity = (grade: LocalGradeParams): boolean =>
  LOCAL_GRADE_KEYS.every((key) => [grade[key]].flat().every((value) => !(Math.abs(value) > 1e-9)));

export const hasLocalRadialBlur = ({ radialBlurAmount = 0 }: Partial<LocalAdjustmentLayer>): boolean =>
  radialBlurAmount > 1e-6;

/** As a fresh layer is. */
export const isLocalLayerEffectIdentity = (layer: LocalAdjustmentLayer): boolean =>
  isLocalGradeIdentity(layer.params) && !hasLocalRadialBlur(layer);
