import type { LocalAdjustmentLayer } from './local-adjustment';

/**
 * Every adjustment of one photo. Two-way sliders span -1..1 with 0 as identity, one-way sliders span 0..1
 * with 0 as off. A stored record may lack keys: the section extractors below supply the defaults.
 */
export interface ProcessParams
  extends
    ColorGradeParams,
    Partial<SkinBeautyParams>,
    Partial<FaceReshapeProcessParams>,
    Partial<FaceReshapeScopeParams>,
    Partial<BodySlimProcessParams>,
    Partial<ImageBeautifyProcessParams>,
    Partial<ClothingBeautifyProcessParams> {
  localAdjustments?: LocalAdjustmentLayer[];
}

/** What the colour grade reads; the main process's default record holds all of it. */
export interface ColorGradeParams {
  exposure: number;
  contrast: number;
  highlights: number;
  shadows: number;
  whites: number;
  blacks: number;

  temperature: number;
  tint: number;

  saturation: number;
  vibrance: number;
  /** Turns the hues of the whole image. */
  globalHue: number;
  midtones: number;

  hslSaturation: number;
  hslLightness: number;
  /** One value for each hue band: red, orange, yellow, green, aqua, blue, purple, magenta. */
  hslBandHue: number[];
  hslBandSaturation: number[];
  hslBandLightness: number[];
  /** Selects the engine's HSL mixer; no control edits it. */
  hslEngine: number;
  /** The guards are set by the main process just before grading, never by the page. */
  hslGamutPlainClamp?: number;
  hslBandSatNeutralChromaFloor?: number;
  hslBandShadowProtectLo?: number;
  hslBandShadowProtectHi?: number;

  toneCurves: ToneCurves;

  /** Hues span 0..1. */
  splitShadowHue: number;
  splitShadowSat: number;
  splitHighlightHue: number;
  splitHighlightSat: number;
  splitBalance: number;

  texture: number;
  clarity: number;
  dehaze: number;
  sharpen: number;
  denoise: number;
  vignette: number;
  /** Positive corrects barrel, negative pincushion distortion. */
  lensDistortion?: number;

  /** A packaged look or the absolute path of the user's own ".cube" file. */
  styleLutPath: string | null;
  styleLutIntensity: number;
}

export const HSL_BAND_COUNT = 8;

/** The outputs (0..1) of each channel at the fixed inputs `TONE_CURVE_X`. */
export interface ToneCurves {
  enabled: boolean;
  master: number[];
  r: number[];
  g: number[];
  b: number[];
}

export const TONE_CURVE_POINTS = 5;
export const TONE_CURVE_X: readonly number[] = [0, 0.25, 0.5, 0.75, 1];
export const TONE_CURVE_IDENTITY_Y: readonly number[] = [0, 0.25, 0.5, 0.75, 1];

export interface SkinBeautyParams {
  skinWhitenStrength: number;
  skinRosyStrength: number;
  skinRetouchStrength: number;
  deoilStrength: number;
  darkCircleStrength: number;
  neckSmoothStrength: number;
}

/** The sliders of one face, 0 meaning no change. */
export interface FaceReshapeProcessParams {
  slimFace: number;
  slimJaw: number;
  slimCheekbone: number;
  slimTemple: number;
  smallHead: number;
  /** Two-way, as are the other lengths, heights, distances and the lip thickness. */
  chin: number;
  foreheadHeight: number;
  bigEye: number;
  eyeDistance: number;
  openEyeCorner: number;
  slimNose: number;
  narrowNoseBridge: number;
  noseLength: number;
  smallMouth: number;
  lipThickness: number;
  smileCorner: number;
  philtrumLength: number;
  eyebrowHeight: number;
  eyebrowDistance: number;
}

export const FACE_RESHAPE_DEFAULTS: Readonly<FaceReshapeProcessParams> = {
  slimFace: 0,
  slimJaw: 0,
  slimCheekbone: 0,
  slimTemple: 0,
  smallHead: 0,
  chin: 0,
  foreheadHeight: 0,
  bigEye: 0,
  eyeDistance: 0,
  openEyeCorner: 0,
  slimNose: 0,
  narrowNoseBridge: 0,
  noseLength: 0,
  smallMouth: 0,
  lipThickness: 0,
  smileCorner: 0,
  philtrumLength: 0,
  eyebrowHeight: 0,
  eyebrowDistance: 0,
};

export type FaceReshapePersonGroup = 'female' | 'male' | 'child';
export type FaceReshapeTarget = 'all' | 'face' | FaceReshapePersonGroup;
export type FaceReshapeKernelId = 'mlsSimilarity' | 'mlsRigid' | 'tpsRegularized';
export type FaceReshapeGateModeId = 'grid' | 'composite' | 'off';

export const DEFAULT_FACE_RESHAPE_KERNEL: FaceReshapeKernelId = 'mlsSimilarity';
export const DEFAULT_FACE_RESHAPE_GATE_MODE: FaceReshapeGateModeId = 'grid';

/** Which faces the reshape sliders act on. Face indices used as keys are plain decimal strings. */
export interface FaceReshapeScopeParams {
  reshapeTarget: FaceReshapeTarget;
  /** The chosen face of the target "face", an index into the photo's face list. */
  reshapeFaceIndex: number | null;
  perFaceReshape: Record<string, FaceReshapeProcessParams> | null;
  perGroupReshape: Partial<Record<FaceReshapePersonGroup, FaceReshapeProcessParams>> | null;
  faceGroupTags: Record<string, FaceReshapePersonGroup> | null;
  /** Null reads as the default kernel, and so does the gate mode. */
  reshapeKernel: FaceReshapeKernelId | null;
  reshapeGateMode: FaceReshapeGateModeId | null;
  /** True selects the legacy calibration. */
  reshapeEvalLegacy: boolean | null;
}

export const FACE_RESHAPE_SCOPE_DEFAULTS: Readonly<FaceReshapeScopeParams> = {
  reshapeTarget: 'all',
  reshapeFaceIndex: null,
  perFaceReshape: null,
  perGroupReshape: null,
  faceGroupTags: null,
  reshapeKernel: null,
  reshapeGateMode: null,
  reshapeEvalLegacy: null,
};

export interface BodySlimProcessParams {
  bodySlim: number;
  armSlim: number;
  thighSlim: number;
  calfSlim: number;
  longLeg: number;
}

export const BODY_SLIM_DEFAULTS: Readonly<BodySlimProcessParams> = {
  bodySlim: 0,
  armSlim: 0,
  thighSlim: 0,
  calfSlim: 0,
  longLeg: 0,
};

export type BackgroundBlend = 'normal' | 'multiply' | 'soft-light';
export type SkyReplacePreset =
  'blue' | 'clear' | 'cyan' | 'golden' | 'sunset' | 'rose' | 'storm' | 'twilight' | 'night';

export interface ImageBeautifyProcessParams {
  bgCleanupStrength: number;
  bgEvenLightStrength: number;
  /** "#rrggbb"; null leaves the background as it is. */
  bgReplaceColor: string | null;
  bgReplaceOpacity: number;
  bgReplaceBlend: BackgroundBlend;
  bgReplaceFeather: number;
  /** Null leaves the sky as it is. */
  skyReplacePreset: SkyReplacePreset | null;
  skyReplaceStrength: number;
}

export const IMAGE_BEAUTIFY_DEFAULTS: Readonly<ImageBeautifyProcessParams> = {
  bgCleanupStrength: 0,
  bgEvenLightStrength: 0,
  bgReplaceColor: null,
  bgReplaceOpacity: 0.85,
  bgReplaceBlend: 'normal',
  bgReplaceFeather: 0.3,
  skyReplacePreset: null,
  skyReplaceStrength: 0.85,
};

export type ClothingScope = 'linked' | 'upper' | 'lower';

export interface ClothingBeautifyProcessParams {
  clothingScope: ClothingScope;
  clothingFineWrinkleStrength: number;
  clothingCoarseWrinkleStrength: number;
}

export const CLOTHING_BEAUTIFY_DEFAULTS: Readonly<ClothingBeautifyProcessParams> = {
  clothingScope: 'linked',
  clothingFineWrinkleStrength: 0,
  clothingCoarseWrinkleStrength: 0,
};

/** The section's keys alone, in the order of its defaults; missing and null ones take the default. */
function extractSection<Section extends object>(
  defaults: Readonly<Section>,
  params: Partial<Section>,
): Section {
  const section: Section = { ...defaults };
  for (const key of Object.keys(defaults) as (keyof Section)[]) {
    section[key] = params[key] ?? defaults[key];
  }
  return section;
}

export const extractFaceReshapeParams = (params: Partial<FaceReshapeProcessParams>) =>
  extractSection(FACE_RESHAPE_DEFAULTS, params);

export const extractBodySlimParams = (params: Partial<BodySlimProcessParams>) =>
  extractSection(BODY_SLIM_DEFAULTS, params);

export const extractImageBeautifyParams = (params: Partial<ImageBeautifyProcessParams>) =>
  extractSection(IMAGE_BEAUTIFY_DEFAULTS, params);

export const extractClothingBeautifyParams = (params: Partial<ClothingBeautifyProcessParams>) =>
  extractSection(CLOTHING_BEAUTIFY_DEFAULTS, params);

// The identity tests take extracted sections: in a raw record a missing colour would count as work.

export function isFaceReshapeIdentity(sliders: FaceReshapeProcessParams): boolean {
  return (Object.keys(FACE_RESHAPE_DEFAULTS) as (keyof FaceReshapeProcessParams)[]).every(
    (key) => sliders[key] === 0,
  );
}

export function isBodySlimIdentity(section: BodySlimProcessParams): boolean {
  return (Object.keys(BODY_SLIM_DEFAULTS) as (keyof BodySlimProcessParams)[]).every(
    (key) => section[key] <= 0,
  );
}

export function isImageBeautifyIdentity(section: ImageBeautifyProcessParams): boolean {
  return (
    section.bgCleanupStrength <= 0 &&
    section.bgEvenLightStrength <= 0 &&
    section.bgReplaceColor === null &&
    section.skyReplacePreset === null
  );
}

export function isClothingBeautifyIdentity(section: ClothingBeautifyProcessParams): boolean {
  return section.clothingFineWrinkleStrength <= 0 && section.clothingCoarseWrinkleStrength <= 0;
}
