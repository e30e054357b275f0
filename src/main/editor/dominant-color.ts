import type { DominantColorResult } from '#shared/auto-color-types';
import { clamp } from '#shared/clamp';
import { HSL_BAND_COUNT } from '#shared/process-params';

export const HSV_SAT_MIN = 0.2;
export const MIN_COVERAGE = 0.3;
export const BAND_SAT_GATE = 0.55;
export const TAPER_END = 0.85;
export const TAPER_FLOOR = 0.75;
export const SAT_TAPER_FLOOR = -0.6;
export const SKIN_PROTECT_FRACTION = 0.04;
/** Red, orange, yellow and magenta. */
export const SKIN_ADJACENT_BANDS: readonly number[] = [0, 1, 2, 7];
export const PARAM_STEP = 0.05;

/** Where each band ends and the next one begins, in degrees; red goes on beyond 360. */
const BAND_ENDS = [15, 45, 85, 155, 200, 255, 298, 340];
/** Up to here, a colour is not yet held back. */
const TAPER_START = 0.5;
const BOOST = 0.2;
const DROP = -0.15;
/** Darker pixels have no colour, whatever their numbers say. */
const DARKEST = 0.12;
/** How far beyond its gate a photo has to be for the whole move: two frames of one scene may lie on either side. */
const COVERAGE_EASE = 0.12;
const SAT_EASE = 0.1;

/** One hue that dominates the picture gets denser; one that fills it is held back. */
export function detectDominantColorBoost(
  rgb: Float32Array,
  width: number,
  height: number,
): DominantColorResult {
  const pixels = width * height;
  const counts = new Array<number>(HSL_BAND_COUNT).fill(0);
  const saturations = new Array<number>(HSL_BAND_COUNT).fill(0);
  let skin = 0;
  for (let i = 0; i < 3 * pixels; i += 3) {
    const { hue, saturation, value } = hsvOf(rgb[i], rgb[i + 1], rgb[i + 2]);
    if (isSkinTone(hue, saturation, value)) skin++;
    if (saturation < HSV_SAT_MIN || value < DARKEST) continue;
    const band = Math.max(
      0,
      BAND_ENDS.findIndex((end) => hue < end),
    );
    counts[band]++;
    saturations[band] += saturation;
  }

  const nothing: DominantColorResult = {
    hslBandSaturation: new Array<number>(HSL_BAND_COUNT).fill(0),
    hslBandLightness: new Array<number>(HSL_BAND_COUNT).fill(0),
    bandIndex: -1,
    coverage: 0,
    strength: 1,
    skinFraction: pixels && skin / pixels,
  };
  const count = Math.max(...counts);
  if (count === 0) return nothing;
  const band = counts.indexOf(count);
  const coverage = count / pixels;
  const saturation = saturations[band] / count;
  const skinShare = SKIN_ADJACENT_BANDS.includes(band) ? nothing.skinFraction / SKIN_PROTECT_FRACTION : 0;
  if (coverage < MIN_COVERAGE || saturation < BAND_SAT_GATE || skinShare > 1) return { ...nothing, coverage };

  const within =
    clamp((coverage - MIN_COVERAGE) / COVERAGE_EASE, 0, 1) *
    clamp((saturation - BAND_SAT_GATE) / SAT_EASE, 0, 1) *
    (1 - skinShare);
  const taper = clamp((coverage - TAPER_START) / (TAPER_END - TAPER_START), 0, 1);
  const strength = 1 + taper * (TAPER_FLOOR - 1);
  const decision = { ...nothing, bandIndex: band, coverage, strength };
  decision.hslBandSaturation[band] = onGrid(within * BOOST * (1 + taper * (SAT_TAPER_FLOOR - 1)));
  decision.hslBandLightness[band] = onGrid(within * DROP * strength);
  return decision;
}

/** Never -0. */
const onGrid = (value: number) => Math.round(value / PARAM_STEP) / Math.round(1 / PARAM_STEP) + 0;

/** Of any person, in any usual light; wood and sand count as well. */
const isSkinTone = (hue: number, saturation: number, value: number) =>
  hue >= 5 && hue <= 45 && saturation >= 0.15 && saturation <= 0.7 && value >= 0.2;

function hsvOf(r: number, g: number, b: number) {
  const value = Math.max(r, g, b);
  const span = value - Math.min(r, g, b);
  if (span === 0) return { hue: 0, saturation: 0, value };
  const sixth = value === r ? (g - b) / span : value === g ? 2 + (b - r) / span : 4 + (r - g) / span;
  return { hue: (60 * sixth + 360) % 360, saturation: span / value, value };
}
