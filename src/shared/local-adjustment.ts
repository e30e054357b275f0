import { clamp } from './clamp';
import { isOneOf } from './is-one-of';
import { isRecord } from './is-record';
import type { ColorGradeParams } from './process-params';

/** Most layers per photo. */
export const LOCAL_ADJUSTMENT_MAX_LAYERS = 8;
export const MAX_BRUSH_STROKES = 48;
export const MAX_STROKE_POINTS = 512;
export const MAX_SAM_POINTS = 64;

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

export const isLocalMaskProviderId = (value: unknown): value is LocalMaskProviderId =>
  typeof value === 'string' && Object.hasOwn(LOCAL_MASK_PROVIDER_LABELS, value);

export const isManualMaskProvider = (providerId: LocalMaskProviderId): providerId is ManualMaskProviderId =>
  isOneOf<LocalMaskProviderId>(MANUAL_MASK_PROVIDERS, providerId);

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
  /** The mask's own holds where a stroke has none. */
  radius?: number;
  points: MaskPoint[];
}

export interface BrushMask {
  kind: 'brush';
  /** Of strokes without one of their own. */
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

const MANUAL_MASK_DEFAULTS = {
  brush: { kind: 'brush', radius: DEFAULT_BRUSH_RADIUS, strokes: [] },
  'linear-gradient': { kind: 'linear', x0: 0.5, y0: 0.15, x1: 0.5, y1: 0.85 },
  'radial-gradient': { kind: 'radial', cx: 0.5, cy: 0.5, inner: 0.12, outer: 0.35 },
  'color-range': {
    kind: 'color-range',
    hue: 200,
    hueRange: 28,
    satMin: 0.08,
    satMax: 1,
    valMin: 0.05,
    valMax: 1,
  },
  'luminance-range': { kind: 'luminance-range', center: 0.5, range: 0.18, softness: 0.35 },
} as const satisfies Record<ManualMaskProviderId, unknown>;

export function defaultManualMask(providerId: ManualMaskProviderId): ManualMask;
export function defaultManualMask(providerId: LocalMaskProviderId): ManualMask | undefined;
export function defaultManualMask(providerId: LocalMaskProviderId): ManualMask | undefined {
  if (!isManualMaskProvider(providerId)) return undefined;
  const mask = MANUAL_MASK_DEFAULTS[providerId];
  return mask.kind === 'brush' ? { ...mask, strokes: [] } : { ...mask };
}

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
  /** How much of the photo they selected, from 0 to 1: another photo's thing at that place may be quite another. */
  samShare?: number;
  /** Names the computed mask of a "sam" layer. */
  maskArtifactId?: string;
  /** Of layers with a manual provider only. */
  manualMask?: ManualMask;
}

const BAND_KEYS = ['hslBandHue', 'hslBandSaturation', 'hslBandLightness'] as const;

/** Without a grade, the one that changes nothing. */
export function cloneLocalGradeParams(grade?: Partial<LocalGradeParams> | null): LocalGradeParams {
  const copy = Object.fromEntries(LOCAL_GRADE_KEYS.map((key) => [key, grade?.[key] ?? 0]));
  for (const key of BAND_KEYS) {
    const bands: unknown = grade?.[key];
    copy[key] = LOCAL_GRADE_DEFAULTS[key].map((_, band) => {
      const value: unknown = Array.isArray(bands) ? bands[band] : 0;
      return Number.isFinite(value) ? (value as number) : 0;
    });
  }
  return copy as unknown as LocalGradeParams;
}

type LayerExtras = Partial<
  Pick<LocalAdjustmentLayer, 'name' | 'samPoints' | 'samShare' | 'maskArtifactId' | 'manualMask'>
>;

export function createLocalAdjustmentLayer(
  providerId: LocalMaskProviderId,
  id: string,
  { name, samPoints, samShare, maskArtifactId, manualMask }: LayerExtras = {},
): LocalAdjustmentLayer {
  const { amount, mode } = LOCAL_RADIAL_BLUR_DEFAULTS;
  return {
    id,
    name: name ?? LOCAL_MASK_PROVIDER_LABELS[providerId],
    enabled: true,
    providerId,
    opacity: 1,
    radialBlurAmount: amount,
    radialBlurMode: mode,
    params: cloneLocalGradeParams(),
    maskStatus: 'idle',
    ...(providerId === 'sam' && {
      ...(samPoints && { samPoints }),
      ...(samShare && { samShare }),
      maskArtifactId: maskArtifactId ?? id,
    }),
    ...(isManualMaskProvider(providerId) && { manualMask: manualMask ?? defaultManualMask(providerId) }),
  };
}

export const isLocalGradeIdentity = (grade: LocalGradeParams): boolean =>
  LOCAL_GRADE_KEYS.every((key) => [grade[key]].flat().every((value) => !(Math.abs(value) > 1e-9)));

export const hasLocalRadialBlur = ({ radialBlurAmount = 0 }: Partial<LocalAdjustmentLayer>): boolean =>
  radialBlurAmount > 1e-6;

/** As a fresh layer is. */
export const isLocalLayerEffectIdentity = (layer: LocalAdjustmentLayer): boolean =>
  isLocalGradeIdentity(layer.params) && !hasLocalRadialBlur(layer);

// Reading stored layers, which may come from any version and any hand.

/** The layers of an edit as everybody sees them: at most eight, each one complete and within its bounds. */
export function extractLocalAdjustments(
  params: { localAdjustments?: unknown } | null | undefined,
): LocalAdjustmentLayer[] {
  const stored = params?.localAdjustments;
  if (!Array.isArray(stored)) return [];
  const layers: LocalAdjustmentLayer[] = [];
  for (const entry of stored as unknown[]) {
    const layer = readLayer(entry);
    if (layer) layers.push(layer);
    if (layers.length === LOCAL_ADJUSTMENT_MAX_LAYERS) break;
  }
  return layers;
}

// Each stage of each frame asks for them.
const workingLayers = new WeakMap<object, readonly LocalAdjustmentLayer[]>();

/** Those that change the picture, as far as their masks reach. */
export function workingLocalLayers(params: { localAdjustments?: unknown }): readonly LocalAdjustmentLayer[] {
  const stored = params.localAdjustments;
  if (!Array.isArray(stored)) return [];
  const known = workingLayers.get(stored);
  if (known) return known;
  const working = extractLocalAdjustments(params).filter(
    (layer) => layer.enabled && !isLocalLayerEffectIdentity(layer),
  );
  workingLayers.set(stored, working);
  return working;
}

function readLayer(stored: unknown): LocalAdjustmentLayer | null {
  if (!isRecord(stored)) return null;
  const { id, providerId, name, opacity, radialBlurAmount: blur, maskError, maskArtifactId } = stored;
  if (!isLocalMaskProviderId(providerId) || !isText(id)) return null;
  const samPoints = providerId === 'sam' ? normalizeSamPoints(stored.samPoints) : undefined;
  return {
    id,
    name: isText(name) ? name : LOCAL_MASK_PROVIDER_LABELS[providerId],
    enabled: stored.enabled !== false,
    providerId,
    opacity: unit(typeof opacity === 'number' ? opacity : 1),
    radialBlurAmount: Number.isFinite(blur) ? unit(blur as number) : 0,
    radialBlurMode: stored.radialBlurMode === 'zoom' ? 'zoom' : 'spin',
    params: cloneLocalGradeParams(stored.params as Partial<LocalGradeParams>),
    ...('maskStatus' in stored && { maskStatus: stored.maskStatus as string }),
    ...(typeof maskError === 'string' && { maskError }),
    ...(samPoints && { samPoints }),
    ...(samPoints && Number(stored.samShare) > 0 && { samShare: unit(Number(stored.samShare)) }),
    ...(providerId === 'sam' && { maskArtifactId: isText(maskArtifactId) ? maskArtifactId : id }),
    ...(isManualMaskProvider(providerId) && {
      manualMask: normalizeManualMask(stored.manualMask, providerId),
    }),
  };
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== '';

/** What is no number counts as all of it. */
const unit = (value: number) => (Number.isFinite(value) ? clamp(value, 0, 1) : 1);

export function normalizeSamPoints(stored: unknown): SamPoint[] | undefined {
  if (!Array.isArray(stored)) return undefined;
  const points = (stored as unknown[])
    .filter(isRecord)
    .filter(({ x, y }) => Number.isFinite(x) && Number.isFinite(y))
    .slice(0, MAX_SAM_POINTS)
    .map(({ x, y, label }) => ({
      x: unit(x as number),
      y: unit(y as number),
      label: label === 0 ? (0 as const) : (1 as const),
    }));
  return points.length > 0 ? points : undefined;
}

// Painted strokes are long and never change: each is read once, and a mask of them stays the same record.
const readBrushes = new WeakMap<object, BrushMask>();
const readBefore = new WeakMap<object, BrushStroke>();

export function normalizeManualMask(stored: unknown, providerId: ManualMaskProviderId): ManualMask;
export function normalizeManualMask(stored: unknown, providerId: LocalMaskProviderId): ManualMask | undefined;
export function normalizeManualMask(
  stored: unknown,
  providerId: LocalMaskProviderId,
): ManualMask | undefined {
  const fallback = defaultManualMask(providerId);
  if (!fallback || !isRecord(stored) || stored.kind !== fallback.kind) return fallback;
  const number = (key: string) => Number(stored[key]);
  /** 0 stands for a missing value. */
  const given = (key: string, otherwise: number) => number(key) || otherwise;
  const units = (...keys: string[]) => Object.fromEntries(keys.map((key) => [key, unit(number(key))]));

  switch (fallback.kind) {
    case 'brush': {
      const known = readBrushes.get(stored);
      if (known) return known;
      const brush: BrushMask = {
        kind: 'brush',
        radius: unit(number('radius') || DEFAULT_BRUSH_RADIUS) || DEFAULT_BRUSH_RADIUS,
        strokes: readStrokes(stored.strokes),
      };
      readBrushes.set(stored, brush);
      readBrushes.set(brush, brush);
      return brush;
    }
    case 'linear':
      return { ...fallback, ...units('x0', 'y0', 'x1', 'y1') };
    case 'radial':
      return {
        ...fallback,
        ...units('cx', 'cy'),
        inner: Math.max(0, given('inner', 0)),
        outer: Math.max(0.01, given('outer', 0.35)),
      };
    case 'color-range':
      return {
        ...fallback,
        ...units('satMin', 'valMin'),
        hue: Number.isFinite(number('hue')) ? (((number('hue') % 360) + 360) % 360) % 360 : fallback.hue,
        hueRange: Math.max(1, given('hueRange', 28)),
        satMax: unit(given('satMax', 1)),
        valMax: unit(given('valMax', 1)),
      };
    case 'luminance-range':
      return {
        ...fallback,
        center: unit(number('center')),
        range: Math.max(0.01, given('range', 0.18)),
        softness: unit(given('softness', 0.35)),
      };
  }
}

function readStrokes(stored: unknown): BrushStroke[] {
  if (!Array.isArray(stored)) return [];
  return (stored as unknown[]).slice(0, MAX_BRUSH_STROKES).flatMap((stroke) => {
    const known = isRecord(stroke) && readBefore.get(stroke);
    if (known) return [known];
    const read = readStroke(stroke);
    if (!read) return [];
    readBefore.set(stroke as object, read);
    readBefore.set(read, read);
    return [read];
  });
}

function readStroke(stroke: unknown): BrushStroke | null {
  if (!isRecord(stroke) || !Array.isArray(stroke.points)) return null;
  const points: MaskPoint[] = [];
  for (const point of stroke.points as unknown[]) {
    if (!isRecord(point)) continue;
    const [x, y] = [Number(point.x), Number(point.y)];
    if (Number.isNaN(x) || Number.isNaN(y)) continue;
    points.push({ x: unit(x), y: unit(y) });
    if (points.length === MAX_STROKE_POINTS) break;
  }
  if (points.length === 0) return null;
  const radius = Number.isFinite(stroke.radius) ? unit(stroke.radius as number) : 0;
  return { erase: Boolean(stroke.erase), ...(radius > 0 && { radius }), points };
}
