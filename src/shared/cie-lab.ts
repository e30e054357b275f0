/*
 * Converts 8-bit sRGB to Lab and measures how far apart two Lab colours look. The conversion goes
 * through linear light and XYZ relative to the white point; the difference works on chroma and
 * hue, with angles in degrees.
 */
import { linearFromSrgb } from './srgb';

export interface Lab {
  L: number;
  a: number;
  b: number;
}

export const D65 = { X: 0.95047, Y: 1, Z: 1.08883 };

/** 8-bit sRGB. Each row adds up to its part of the white above, so that white has no colour. */
export function rgbToLab(r: number, g: number, b: number): Lab {
  const [red, green, blue] = [r, g, b].map((value) => linearFromSrgb(value / 255)) as [
    number,
    number,
    number,
  ];
  // Both branches meet at 6/29, so the curve has no jump; 0 gives 16/116, which makes black's L
  // exactly 0.
  const curve = (t: number) => (t > 216 / 24389 ? Math.cbrt(t) : ((24389 / 27) * t + 16) / 116);
  const x = curve((0.4124564 * red + 0.3575761 * green + 0.1804375 * blue) / D65.X);
  const y = curve((0.2126729 * red + 0.7151522 * green + 0.0721749 * blue) / D65.Y);
  const z = curve((0.0193339 * red + 0.119192 * green + 0.9503041 * blue) / D65.Z);
  return { L: 116 * y - 16, a: 500 * (x - y), b: 200 * (y - z) };
}

const degrees = (radians: number) => (radians * 180) / Math.PI;
const sinOf = (angle: number) => Math.sin((angle * Math.PI) / 180);
const cosOf = (angle: number) => Math.cos((angle * Math.PI) / 180);

/** CIEDE2000, with all parametric factors 1. */
export function deltaE00(one: Lab, two: Lab): number {
  const meanChroma = (Math.hypot(one.a, one.b) + Math.hypot(two.a, two.b)) / 2;
  // Runs from 1.5 for greys towards 1 for strong colours; a mean chroma of 25 gives about 1.146.
  const stretch = 1.5 - Math.sqrt(meanChroma ** 7 / (meanChroma ** 7 + 25 ** 7)) / 2;
  const polar = ({ a, b }: Lab) => {
    const chroma = Math.hypot(a * stretch, b);
    return { chroma, hue: chroma === 0 ? 0 : (degrees(Math.atan2(b, a * stretch)) + 360) % 360 };
  };
  const first = polar(one);
  const second = polar(two);
  const grey = first.chroma * second.chroma === 0;

  // The shorter way round: from 350 to 10 is -340, which becomes 20. A grey has no hue to turn
  // from.
  let turn = grey ? 0 : second.hue - first.hue;
  if (turn > 180) turn -= 360;
  if (turn < -180) turn += 360;
  let hue = first.hue + second.hue;
  // With a grey, whose hue is 0, the sum already is the other colour's hue and must not be halved.
  // Otherwise hues 300 and 10 add up to 310, then 670, and their mean is 335 rather than 155.
  if (!grey) {
    if (Math.abs(first.hue - second.hue) > 180) hue += hue < 360 ? 360 : -360;
    hue /= 2;
  }

  const light = (one.L + two.L) / 2 - 50;
  const chroma = (first.chroma + second.chroma) / 2;
  const byHue =
    1 -
    0.17 * cosOf(hue - 30) +
    0.24 * cosOf(2 * hue) +
    0.32 * cosOf(3 * hue + 6) -
    0.2 * cosOf(4 * hue - 63);
  const dL = (two.L - one.L) / (1 + (0.015 * light ** 2) / Math.sqrt(20 + light ** 2));
  const dC = (second.chroma - first.chroma) / (1 + 0.045 * chroma);
  const dH = (2 * Math.sqrt(first.chroma * second.chroma) * sinOf(turn / 2)) / (1 + 0.015 * chroma * byHue);
  // Peaks at 30 for hue 275 and is down to about 11 at 25 degrees from it, so the rotation matters
  // among blues only.
  const blue = 30 * Math.exp(-(((hue - 275) / 25) ** 2));
  const rotation = -2 * Math.sqrt(chroma ** 7 / (chroma ** 7 + 25 ** 7)) * sinOf(2 * blue);
  // The product term can be negative; the floor keeps rounding from giving the root a negative
  // number, and so NaN.
  return Math.sqrt(Math.max(0, dL ** 2 + dC ** 2 + dH ** 2 + rotation * dC * dH));
}
