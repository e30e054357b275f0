import { createHash } from 'node:crypto';
import { luma } from '#shared/luma';
import { HSL_BAND_COUNT, type ProcessParams } from '#shared/process-params';
import { smoothstep } from '#shared/ramps';

/** Moves of single hue bands mottle bright near-greys, such as white walls and screens: those go without them. */

const DARK = 165 / 255;
const BRIGHT = 205 / 255;

const some = (bands: readonly number[] | undefined, test: (value: number) => boolean) =>
  bands?.some(test) ?? false;

export const hasPositiveBandSatPop = ({ hslBandSaturation }: Partial<ProcessParams>): boolean =>
  some(hslBandSaturation, (value) => value > 0);

/** Raised saturation and lowered lightness of a band bring out what near-greys only seem to hold of it. */
export const hasBandSpeckleMove = (params: Partial<ProcessParams>): boolean =>
  hasPositiveBandSatPop(params) || some(params.hslBandLightness, (value) => value < 0);

export const zeroBandPopParams = <P extends Partial<ProcessParams>>(params: P): P => ({
  ...params,
  hslBandSaturation: new Array<number>(HSL_BAND_COUNT).fill(0),
  hslBandLightness: new Array<number>(HSL_BAND_COUNT).fill(0),
});

/** How much of the clean picture a pixel takes. */
function avoidance(reference: Float32Array, at: number): number {
  return smoothstep(DARK, BRIGHT, luma(reference[at], reference[at + 1], reference[at + 2]));
}

/** The reference is the picture before any tone has changed: the exposure must not move what is avoided. */
export function compositeBrightAvoid(
  popped: Float32Array,
  clean: Float32Array,
  width: number,
  height: number,
  reference: Float32Array = clean,
): Float32Array {
  const composed = Float32Array.from(popped);
  for (let at = 0; at < 3 * width * height; at += 3) {
    const share = avoidance(reference, at);
    if (share === 0) continue;
    for (let i = at; i < at + 3; i++) composed[i] += (clean[i] - composed[i]) * share;
  }
  return composed;
}

/** Equal for pictures in which the same is avoided. */
export function brightAvoidMaskFingerprint(reference: Float32Array, width: number, height: number): string {
  const mask = new Uint8Array(width * height);
  for (let pixel = 0; pixel < mask.length; pixel++)
    mask[pixel] = Math.round(255 * avoidance(reference, 3 * pixel));
  return createHash('sha1').update(`${width} ${height} `).update(mask).digest('base64');
}
