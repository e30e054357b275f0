import type { AutoColorConditions, DominantColorResult } from '#shared/auto-color-types';
import { clamp } from '#shared/clamp';
import type { RawSourceMeta } from '#shared/decode-types';
import { jpegLuma } from '#shared/luma';
import { ramp } from '#shared/ramps';

/** How far AI colour may go with a noisy photo, or with one that the camera has already finished. */

const CLEAN_ISO = 400;
const NOISY_ISO = 6400;
const NOISY_ALPHA = 0.42;
/** Of what the noise has cost, a complete noise reduction gives so much back. */
const DENOISE_RETURN = 0.5;
const EMBEDDED_SHARE = 0.9;

/** A photo that is not RAW has none. */
export const autoColorConditions = (raw: RawSourceMeta | null): AutoColorConditions | undefined =>
  raw ? { iso: raw.iso, decodeSource: raw.decodeSource, denoiseStrength: raw.denoiseStrength } : undefined;

export function resolveAutoColorLutMixAlpha(conditions?: AutoColorConditions | null): number {
  const { iso, decodeSource, denoiseStrength = 0 } = conditions ?? {};
  if (!iso) return 1;
  const noise = clamp(Math.log2(iso / CLEAN_ISO) / Math.log2(NOISY_ISO / CLEAN_ISO), 0, 1);
  const lost = (1 - NOISY_ALPHA) * noise * (1 - DENOISE_RETURN * clamp(denoiseStrength, 0, 1));
  return (1 - lost) * (decodeSource === 'embedded' ? EMBEDDED_SHARE : 1);
}

export const resolveAutoColorAestheticScale = (
  alpha: number,
  { decodeSource }: Pick<AutoColorConditions, 'decodeSource'> = {},
): number => (0.7 + 0.3 * alpha) * (decodeSource === 'embedded' ? EMBEDDED_SHARE : 1);

export const scaleDominantColorDecision = (
  decision: DominantColorResult,
  factor: number,
): DominantColorResult => ({
  ...decision,
  hslBandSaturation: decision.hslBandSaturation.map((value) => value * factor),
  hslBandLightness: decision.hslBandLightness.map((value) => value * factor),
});

/** At 1 the very buffer of the table's colours. */
export function mixLutBasePixels(source: Float32Array, lut: Float32Array, alpha: number): Float32Array {
  if (alpha === 1) return lut;
  const mixed = new Float32Array(source.length);
  for (let i = 0; i < mixed.length; i++) mixed[i] = source[i] + (lut[i] - source[i]) * alpha;
  return mixed;
}

/**
 * Bright greys, such as walls and white dresses, must not take on a colour. Only what the table has added to them is
 * taken back: a cast that it has removed stays removed.
 */
export function protectNearNeutralChroma(
  source: Float32Array,
  lut: Float32Array,
  { chromaLo = 0.04, chromaHi = 0.18, lumaLo = 0.35 } = {},
): Float32Array {
  const protectedPixels = lut.slice();
  for (let i = 0; i < source.length; i += 3) {
    const from = chromaOf(source, i);
    const share = ramp(lumaLo, lumaLo + 0.2, from.luma) * (1 - ramp(chromaLo, chromaHi, from.chroma));
    const to = chromaOf(lut, i);
    if (share === 0 || to.chroma <= from.chroma) continue;
    const scale = 1 + share * (from.chroma / to.chroma - 1);
    for (let channel = i; channel < i + 3; channel++)
      protectedPixels[channel] = to.luma + (lut[channel] - to.luma) * scale;
  }
  return protectedPixels;
}

/**
 * Skin must not burn. It may become as colourful as skin is in daylight, which a pale or hazy photo needs, and stay as
 * colourful as the light's colour has left it; what the table adds beyond that is taken back.
 */
export function keepSkinCalm(balanced: Float32Array, lut: Float32Array): Float32Array {
  const calm = lut.slice();
  for (let i = 0; i < lut.length; i += 3) {
    const share = skinShare(balanced[i], balanced[i + 1], balanced[i + 2]);
    if (share === 0) continue;
    const from = chromaOf(balanced, i);
    const to = chromaOf(lut, i);
    const allowed = Math.max((from.chroma / from.luma) * to.luma, 0.15 * to.luma + 0.1);
    if (to.chroma <= allowed) continue;
    const scale = 1 + share * (allowed / to.chroma - 1);
    for (let channel = i; channel < i + 3; channel++)
      calm[channel] = to.luma + (lut[channel] - to.luma) * scale;
  }
  return calm;
}

/** By hue; colours as strong as an orange dress are none. */
function skinShare(r: number, g: number, b: number): number {
  if (r <= g || g <= b) return 0;
  const hue = (60 * (g - b)) / (r - b);
  return ramp(0, 10, hue) * (1 - ramp(38, 50, hue)) * (1 - ramp(0.65, 0.85, 1 - b / r));
}

function chromaOf(rgb: Float32Array, at: number) {
  const luma = jpegLuma(rgb[at], rgb[at + 1], rgb[at + 2]);
  return { luma, chroma: Math.sqrt((rgb[at + 2] - luma) ** 2 + (rgb[at] - luma) ** 2) };
}
