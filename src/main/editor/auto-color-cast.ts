import { ramp } from '#shared/ramps';
import type { seeFaces } from './auto-color-finish';

interface Light {
  red: number;
  blue: number;
  isEnded: boolean;
}

/** The warmth of ordinary skin in good light, and of the steps between things of all colours. */
const SKIN = 0.45;
const STEPS = 0.1;
const MOST = 0.4;

/**
 * How much too cold a photo of people is. A sea behind them leaves their skin warm, and a pale face leaves the greys as
 * they are: only a cast makes both colder, and is as strong as both say.
 */
export function coldCastIn(
  pixels: readonly Light[],
  width: number,
  { people, mean }: ReturnType<typeof seeFaces>,
): number {
  const skin = mean('warmth');
  if (people === 0 || SKIN - skin < STEPS) return 0;
  const steps = warmthOfSteps(pixels, width);
  const cast = Math.min(SKIN - skin, STEPS - steps, MOST);
  // In a toned picture and under coloured lamps, skin is no warmer than all the rest; near white, it is pale in any light.
  const isTold = ramp(0.05, 0.2, skin - steps) * ramp(0.88, 0.76, mean('luma'));
  return people * cast * ramp(STEPS, STEPS + 0.1, cast) * isTold;
}

/** What lies between two surfaces has more of the light's colour than of either one's. */
function warmthOfSteps(pixels: readonly Light[], width: number): number {
  let [red, blue] = [1e-6, 1e-6];
  const step = (from: Light, to?: Light) => {
    if (!to || from.isEnded || to.isEnded) return;
    red += (to.red - from.red) ** 2;
    blue += (to.blue - from.blue) ** 2;
  };
  pixels.forEach((pixel, i) => {
    if ((i + 1) % width) step(pixel, pixels[i + 1]);
    step(pixel, pixels[i + width]);
  });
  return Math.log(red / blue) / 4;
}

/**
 * White stays white in any balance, and the brightest blue with it: pale skies and shirts would turn violet. They lose
 * their blue as all else does, and gain no colour; what is blue itself stays so.
 */
export function clearOfViolet(photo: Float32Array, corrected: Float32Array, cast: number): Float32Array {
  const clear = corrected.slice();
  for (let at = 0; at < photo.length; at += 3) {
    const red = photo[at];
    const green = photo[at + 1];
    const blue = photo[at + 2];
    // Others are not blue, or stay so.
    if (blue <= red || clear[at + 1] - clear[at] > 0.14) continue;
    const pink = Math.min(clear[at], clear[at + 2]) - clear[at + 1] - Math.max(0, red - green);
    if (pink > 0) clear[at + 1] += pink * ramp(0.6, 0.35, 1 - Math.min(red, green) / blue);
    const rest = clear[at + 2] - Math.max(clear[at], clear[at + 1]);
    if (rest <= 0) continue;
    // What the balance spares the brightest blue for white's sake.
    const isBright = ramp(0.75, 1, blue);
    const spared = 0.44 * cast * isBright * isBright * ramp(1, 0.9, red);
    clear[at + 2] -= Math.min(rest, spared) * ramp(0.14, 0.04, clear[at + 1] - clear[at]);
  }
  return clear;
}
