import { clamp } from './clamp';

/** Where the slider starts when a look is chosen. */
export const STYLE_LUT_DEFAULT_INTENSITY = 0.58;

/** People take this much of a look's strength. */
export const PERSON_STYLE_LUT_INTENSITY_FACTOR = 0.4;

/** Changing from one look to another keeps the strength. */
export const styleLutIntensityOnSelect = (current?: number | null): number =>
  current || STYLE_LUT_DEFAULT_INTENSITY;

/** From the slider to the strength of the grade: the middle of the slider is clearly styled already. */
export const styleLutNativeIntensity = (slider: number): number =>
  Number.isFinite(slider) ? Math.sqrt(clamp(slider, 0, 1)) : 0;

/**
 * How much colour a black-and-white look takes away beside what its blend does, so that it fades evenly and is gone
 * where such a look starts.
 */
export function styleLutGreyness(slider: number): number {
  const strength = styleLutNativeIntensity(slider);
  const start = styleLutNativeIntensity(STYLE_LUT_DEFAULT_INTENSITY);
  return strength < start ? 1 - (1 - strength / start) / (1 - strength) : 1;
}

export const personStyleLutNativeIntensity = (slider: number): number =>
  styleLutNativeIntensity(slider) * PERSON_STYLE_LUT_INTENSITY_FACTOR;
