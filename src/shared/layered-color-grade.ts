import type { ProcessParams } from './process-params';

/**
 * The shown value of these keys is the AI layer's plus the manual layer's. Only that sum is clamped, so that
 * either layer can change without eating into the other.
 */
export const ADDITIVE_SCALAR_KEYS = [
  'exposure',
  'contrast',
  'highlights',
  'shadows',
  'whites',
  'blacks',
  'temperature',
  'tint',
  'saturation',
  'vibrance',
  'texture',
  'clarity',
  'dehaze',
  'vignette',
  'hslSaturation',
  'hslLightness',
] as const satisfies readonly (keyof ProcessParams)[];

export const HSL_BAND_KEYS = [
  'hslBandHue',
  'hslBandSaturation',
  'hslBandLightness',
] as const satisfies readonly (keyof ProcessParams)[];

export type AdditiveScalarKey = (typeof ADDITIVE_SCALAR_KEYS)[number];
export type HslBandKey = (typeof HSL_BAND_KEYS)[number];
export type LayeredColorKey = AdditiveScalarKey | HslBandKey;

/** The photographer's own increments: not final values, and not clamped. */
export type ManualDelta = Record<AdditiveScalarKey, number> & Record<HslBandKey, number[]>;

export const CURRENT_AI_RECIPE_VERSION = 1;

/** What AI auto colour decided for one photo; it moves the blacks and the hue bands alone. */
export interface AiAesthetic extends Record<HslBandKey, number[]> {
  recipeVersion: number;
  blacks: number;
  safetyProfile: 'auto-dominant';
  /** The dominant colour that it found. */
  bandIndex?: number;
  coverage?: number;
  strength?: number;
}

/** One step of undo or redo, and the colour of a copied edit. */
export interface GradeSnapshot {
  params: ProcessParams;
  manualDelta: ManualDelta;
  aiAesthetic: AiAesthetic | null;
  autoColorApplied: boolean;
}

/** A photo's colour without its combined numbers. */
export type PhotoGradeRecipe = Omit<GradeSnapshot, 'params'>;

/** Edits without layers are of version 1 and hold combined numbers alone. */
export const GRADE_SCHEMA_VERSION = 2;

/** How a stored edit came by its layers. */
export type GradeCompatMode = 'v2' | 'v1-manual-only' | 'v1-split-heuristic';
