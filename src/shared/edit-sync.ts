import { ADDITIVE_SCALAR_KEYS, HSL_BAND_KEYS } from './layered-color-grade';
import {
  extractPerFaceReshape,
  SKIN_BEAUTY_KEYS,
  type ColorGradeParams,
  type ProcessParams,
} from './process-params';
import { STAGE_TABLE } from './stages';

/** What can be copied from photo to photo, each by itself; in the order shown. */
export const EDIT_SYNC_CATEGORIES = [
  {
    id: 'color',
    label: '色彩调节',
    hint: '影调、白平衡、HSL、曲线、分离色调、风格 LUT、锐化降噪、局部调色',
  },
  { id: 'portrait', label: '人像美化', hint: '美白磨皮修瑕、美型、瘦身' },
  { id: 'image', label: '图像美化', hint: '背景清理、换背景、换天空' },
  { id: 'clothing', label: '衣物美化', hint: '祛细/粗褶皱与作用范围' },
  { id: 'geometry', label: '裁剪旋转', hint: '旋转角度与裁剪框' },
] as const;

export type EditSyncCategory = (typeof EDIT_SYNC_CATEGORIES)[number]['id'];
/** The categories that copy parameters; the geometry is a record of its own. */
export type ParamSyncCategory = Exclude<EditSyncCategory, 'geometry'>;

export const DEFAULT_EDIT_SYNC_CATEGORIES: readonly ParamSyncCategory[] = [
  'color',
  'portrait',
  'image',
  'clothing',
];

type ParamKey = keyof ProcessParams;

/** Of all stages whose parameters go along with this category. */
const keysWith = (category: ParamSyncCategory): ParamKey[] =>
  STAGE_TABLE.filter((stage) => stage.category === category).flatMap(({ keys }) => keys);

/** What the main process sets just before grading is no edit. */
type GradeGuard =
  'hslGamutPlainClamp' | 'hslBandSatNeutralChromaFloor' | 'hslBandShadowProtectLo' | 'hslBandShadowProtectHi';
type ColorKey = Exclude<keyof ColorGradeParams, GradeGuard> | 'localAdjustments';

const COLOR_KEYS: Record<ColorKey, true> = {
  exposure: true,
  highlights: true,
  shadows: true,
  whites: true,
  blacks: true,
  contrast: true,
  saturation: true,
  vibrance: true,
  temperature: true,
  tint: true,
  texture: true,
  clarity: true,
  dehaze: true,
  hslSaturation: true,
  hslLightness: true,
  hslBandHue: true,
  hslBandSaturation: true,
  hslBandLightness: true,
  hslEngine: true,
  toneCurves: true,
  splitShadowHue: true,
  splitShadowSat: true,
  splitHighlightHue: true,
  splitHighlightSat: true,
  splitBalance: true,
  globalHue: true,
  midtones: true,
  sharpen: true,
  denoise: true,
  vignette: true,
  lensDistortion: true,
  styleLutPath: true,
  styleLutIntensity: true,
  localAdjustments: true,
};
export const COLOR_SYNC_PARAM_KEYS = Object.keys(COLOR_KEYS) as readonly ColorKey[];

export const PORTRAIT_SYNC_PARAM_KEYS: readonly ParamKey[] = [
  // As the panel shows them, not as they run.
  ...new Set([...SKIN_BEAUTY_KEYS, ...keysWith('portrait')]),
];

/**
 * What a photo's edit is for other people, such as in a preset: the sliders of an only face go along as those for all,
 * and no single face has its own.
 */
export function paramsForOthers(params: ProcessParams, faceCount: number): ProcessParams {
  const { faceGroupTags: _, ...whoever } = params;
  const ofOnlyFace = faceCount === 1 && extractPerFaceReshape(params)?.[0];
  return {
    ...whoever,
    ...ofOnlyFace,
    // A face's sliders win over its group's, and those over the ones for all, also if they were another photo's before.
    perGroupReshape: ofOnlyFace ? null : (params.perGroupReshape ?? null),
    perFaceReshape: null,
    reshapeFaceIndex: null,
    reshapeTarget: params.reshapeTarget === 'face' ? 'all' : params.reshapeTarget,
  };
}

export const IMAGE_SYNC_PARAM_KEYS: readonly ParamKey[] = keysWith('image');
export const CLOTHING_SYNC_PARAM_KEYS: readonly ParamKey[] = keysWith('clothing');

export const LAYERED_COLOR_PARAM_KEYS: ReadonlySet<ParamKey> = new Set([
  ...ADDITIVE_SCALAR_KEYS,
  ...HSL_BAND_KEYS,
]);

/** Copied as numbers; the other colour keys are worked out again from each photo's own layers. */
export const COLOR_ABSOLUTE_SYNC_PARAM_KEYS: readonly ParamKey[] = COLOR_SYNC_PARAM_KEYS.filter(
  (key) => !LAYERED_COLOR_PARAM_KEYS.has(key),
);

const PARAM_KEYS_BY_CATEGORY: readonly [ParamSyncCategory, readonly ParamKey[]][] = [
  ['color', COLOR_SYNC_PARAM_KEYS],
  ['portrait', PORTRAIT_SYNC_PARAM_KEYS],
  ['image', IMAGE_SYNC_PARAM_KEYS],
  ['clothing', CLOTHING_SYNC_PARAM_KEYS],
];

export function cloneParamValue<Value>(value: Value): Value {
  if (Array.isArray(value)) return value.map(cloneParamValue) as Value;
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, member]) => [key, cloneParamValue(member)]),
  ) as Value;
}

/** The base with the chosen categories of the source; a key that the source lacks stays the base's. */
export function mergeParamsBySyncCategories(
  base: ProcessParams,
  source: Partial<ProcessParams>,
  categories: readonly string[],
): ProcessParams {
  const keys = PARAM_KEYS_BY_CATEGORY.flatMap(([id, ofCategory]) =>
    categories.includes(id) ? ofCategory : [],
  );
  return withParamsOf(base, source, keys);
}

export const syncCategoriesIncludeGeometry = (categories: readonly string[]): boolean =>
  categories.includes('geometry');

/** For a source with AI colour: the caller works out the layered keys from the target's own layers. */
export function applyAbsoluteColorSyncParams(
  target: ProcessParams,
  source: Partial<ProcessParams>,
): ProcessParams {
  return withParamsOf(target, source, COLOR_ABSOLUTE_SYNC_PARAM_KEYS);
}

function withParamsOf(
  base: ProcessParams,
  source: Partial<ProcessParams>,
  keys: readonly ParamKey[],
): ProcessParams {
  const copied = keys.filter((key) => Object.hasOwn(source, key));
  return { ...base, ...Object.fromEntries(copied.map((key) => [key, cloneParamValue(source[key])])) };
}
