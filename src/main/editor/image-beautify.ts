import { changeBackground, type BackgroundEdit } from '#pellux-native';
import { clamp } from '#shared/clamp';
import type { MattePlane } from '#shared/matte-types';
import type { RgbFrame } from '#shared/pixel-frames';
import type { BackgroundBlend, ImageBeautifyProcessParams, SkyReplacePreset } from '#shared/process-params';
import { isImageBeautifyIdentity, replacesSky } from '#shared/process-params';
import { SKY_PRESETS } from '#shared/sky-presets';
import { BACKDROP_LONG_EDGE, boxBlurMasked, measureBackdrop, measureBorder } from './backdrop';
import { shrinkToFit } from './drag-proxy';
import { invertMask } from './local-mask';

export { refineSkyMatteGuided } from './sky-matte-repair';

export interface ImageBeautifyOptions extends ImageBeautifyProcessParams {
  personMask: Float32Array;
  maskWidth: number;
  maskHeight: number;
  skyMatte?: Float32Array;
  skyMatteWidth?: number;
  skyMatteHeight?: number;
}

// Each of these takes a whole photo, finds what it needs in it and answers at once. The stages of the edit have it
// found before.

export function applyBackgroundCleanup(
  rgb: Float32Array,
  width: number,
  height: number,
  mask: Float32Array,
  maskWidth: number,
  maskHeight: number,
  cleanup: number,
  evenLight: number,
): Float32Array {
  if (cleanup <= 0 && evenLight <= 0) return rgb;
  const person = { data: mask, width: maskWidth, height: maskHeight };
  const { plain, lift } = measureBackdrop(smallOf(rgb, width, height), person);
  const edit: BackgroundEdit = {
    person,
    cleanup: { strength: clamp(cleanup, 0, 1), plain },
    evenLight: { strength: clamp(evenLight, 0, 1), lift },
  };
  return changeBackground(rgb, width, height, edit, { atOnce: true });
}

export function applyBackgroundReplace(
  rgb: Float32Array,
  width: number,
  height: number,
  mask: Float32Array,
  maskWidth: number,
  maskHeight: number,
  color: string,
  opacity: number,
  blend: BackgroundBlend,
  feather: number,
): Float32Array {
  const person = { data: mask, width: maskWidth, height: maskHeight };
  const fill = fillOf(person, color, opacity, blend, feather);
  if (!fill) return rgb;
  const behind = { ...person, data: invertMask(mask) };
  const border = measureBorder(smallOf(rgb, width, height), behind);
  return changeBackground(rgb, width, height, { person, fill: { ...fill, border } }, { atOnce: true });
}

export function applySkyReplace(
  rgb: Float32Array,
  width: number,
  height: number,
  _person: Float32Array,
  _personWidth: number,
  _personHeight: number,
  preset: SkyReplacePreset,
  strength: number,
  matte?: Float32Array,
  matteWidth = 0,
  matteHeight = 0,
): Float32Array {
  const hasWork = replacesSky({ skyReplacePreset: preset, skyReplaceStrength: strength });
  if (!hasWork || !matte?.length || matteWidth <= 0 || matteHeight <= 0) return rgb;
  const plane = { data: matte, width: matteWidth, height: matteHeight };
  const border = measureBorder(smallOf(rgb, width, height), plane);
  const sky = { ...skyOf(plane, preset, strength, UPRIGHT), border };
  return changeBackground(rgb, width, height, { sky }, { atOnce: true });
}

const smallOf = (rgb: Float32Array, width: number, height: number): RgbFrame =>
  shrinkToFit(rgb, width, height, BACKDROP_LONG_EDGE);

export function applyImageBeautify(
  rgb: Float32Array,
  width: number,
  height: number,
  options: ImageBeautifyOptions | null,
): Float32Array {
  if (!options || isImageBeautifyIdentity(options)) return rgb;
  const { personMask, maskWidth, maskHeight, bgReplaceColor, skyReplacePreset } = options;
  const mask = [personMask, maskWidth, maskHeight] as const;
  let edited = rgb;
  if (maskWidth > 0 && maskHeight > 0) {
    const { bgCleanupStrength, bgEvenLightStrength, bgReplaceOpacity, bgReplaceBlend, bgReplaceFeather } =
      options;
    edited = applyBackgroundCleanup(edited, width, height, ...mask, bgCleanupStrength, bgEvenLightStrength);
    if (bgReplaceColor) {
      const look = [bgReplaceColor, bgReplaceOpacity, bgReplaceBlend, bgReplaceFeather] as const;
      edited = applyBackgroundReplace(edited, width, height, ...mask, ...look);
    }
  }
  if (!skyReplacePreset || !replacesSky(options)) return edited;
  const { skyReplaceStrength, skyMatte, skyMatteWidth, skyMatteHeight } = options;
  const matte = [skyMatte, skyMatteWidth, skyMatteHeight] as const;
  return applySkyReplace(edited, width, height, ...mask, skyReplacePreset, skyReplaceStrength, ...matte);
}

/** In pixels: how far the clean-up looks for the grain that it keeps. */
export const grainReach = 2;

/** As far as the slider's middle, the new sky covers the old one by half; at its default nothing of that is left. */
export function skyReplacementCoverage(strength: number): number {
  if (strength <= 0.5) return Math.max(0, strength);
  const left = Math.max(0, (0.8 - strength) / 0.3);
  return 1 - left ** 2 / 2;
}

/** How far down the photo, from 0 to 1, a place lies: its own fractions across and down it, and a start. */
export type Downwards = NonNullable<BackgroundEdit['sky']>['down'];
const UPRIGHT: Downwards = { x: 0, y: 1, start: 0 };

export function skyOf(
  matte: MattePlane,
  preset: SkyReplacePreset,
  strength: number,
  down: Downwards,
): NonNullable<BackgroundEdit['sky']> {
  const { top, bottom } = SKY_PRESETS.find(({ id }) => id === preset)!;
  const coverage = skyReplacementCoverage(strength);
  return { matte, coverage, top: channelsOf(top)!, bottom: channelsOf(bottom)!, down };
}

/** Nothing for what is no colour. */
export function fillOf(
  person: MattePlane,
  color: string,
  opacity: number,
  blend: BackgroundBlend,
  feather: number,
): BackgroundEdit['fill'] {
  const colour = channelsOf(color);
  if (!colour || opacity <= 0) return undefined;
  return {
    colour,
    opacity: Math.min(1, opacity),
    blend,
    feather: Math.min(1, feather),
    softPerson: feather > 0 ? softened(person) : undefined,
  };
}

function channelsOf(color: string): [number, number, number] | null {
  if (!/^#[0-9a-f]{6}$/i.test(color)) return null;
  const channel = (at: number) => parseInt(color.slice(at, at + 2), 16) / 255;
  return [channel(1), channel(3), channel(5)];
}

/** Of the matte's long edge, for the softest edge. */
const SOFTNESS = 0.015;
const soft = new WeakMap<Float32Array, MattePlane>();

/** The soft edge lies within people: outside, the old background would shine round them. */
function softened({ data, width, height }: MattePlane): MattePlane {
  let plane = soft.get(data);
  if (!plane) {
    const everywhere = new Float32Array(data.length).fill(1);
    const blurred = boxBlurMasked(data, everywhere, width, height, SOFTNESS * Math.max(width, height));
    const inner = blurred.map((value, at) => Math.min(data[at], Math.max(0, 2 * value - 1)));
    soft.set(data, (plane = { data: inner, width, height }));
  }
  return plane;
}
