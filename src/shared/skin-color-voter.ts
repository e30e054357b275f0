import { clamp } from './clamp';
import { jpegLuma } from './luma';
import type { SkinAlphaGridLike } from './matte-types';
import { smoothstep } from './ramps';

export { smoothstep };

// Where a picture has the colour of skin. Three rules vote, since each alone takes wood or sand for skin.

/** 1 from `lo` to `hi`, falling to 0 within `edge` beside them. */
export const softBox = (v: number, lo: number, hi: number, edge: number): number =>
  smoothstep(lo - edge, lo, v) * (1 - smoothstep(hi, hi + edge, v));

/** 0..1 for a colour of 0..255. A single vote is not enough. */
export function skinColorConf(r: number, g: number, b: number): number {
  const luma = jpegLuma(r, g, b);
  const cb = 128 - 0.169 * r - 0.331 * g + 0.5 * b;
  const cr = 128 + 0.5 * r - 0.419 * g - 0.081 * b;
  const byChroma = smoothstep(72, 92, luma) * softBox(cb, 80, 125, 8) * softBox(cr, 135, 172, 8);

  const max = Math.max(r, g, b);
  const range = max - Math.min(r, g, b);
  const saturation = max === 0 ? 0 : range / max;
  const byHue =
    softBox(hueOf(r, g, b, max, range), 0, 45, 8) *
    softBox(saturation, 0.23, 0.68, 0.06) *
    smoothstep(80, 95, max);

  const byChannels = r > 95 && g > 40 && b > 20 && range > 15 && Math.abs(r - g) > 15 && r > g && r > b;
  return smoothstep(1.15, 2, byChroma + byHue + Number(byChannels));
}

/** Degrees, 0 for greys. */
export function hueOf(r: number, g: number, b: number, max: number, range: number): number {
  if (range === 0) return 0;
  if (max === r) return (60 * (((g - b) / range) % 6) + 360) % 360;
  return max === g ? 60 * ((b - r) / range + 2) : 60 * ((r - g) / range + 4);
}

export function sampleBilinear(
  data: ArrayLike<number>,
  width: number,
  height: number,
  fx: number,
  fy: number,
): number {
  if (data.length === 0) return 0;
  const x0 = clamp(Math.floor(fx), 0, width - 1);
  const y0 = clamp(Math.floor(fy), 0, height - 1);
  const x1 = Math.min(x0 + 1, width - 1);
  const y1 = Math.min(y0 + 1, height - 1);
  const [wx, wy] = [fx - x0, fy - y0];
  const along = (y: number) => data[y * width + x0] * (1 - wx) + data[y * width + x1] * wx;
  return along(y0) * (1 - wy) + along(y1) * wy;
}

/** A new grid in which each cell holds the least, or the greatest, value around it. */
export function morph(
  data: Float32Array,
  width: number,
  height: number,
  radius: number,
  erode: boolean,
): Float32Array {
  const pick = erode ? Math.min : Math.max;
  return alongBoth(data, width, height, radius, (line, from, to) => {
    let picked = line(from);
    for (let index = from + 1; index <= to; index++) picked = pick(picked, line(index));
    return picked;
  });
}

export function boxBlur(data: Float32Array, width: number, height: number, radius: number): Float32Array {
  return alongBoth(data, width, height, radius, (line, from, to) => {
    let sum = 0;
    for (let index = from; index <= to; index++) sum += line(index);
    return sum / (to - from + 1);
  });
}

type Window = (line: (index: number) => number, from: number, to: number) => number;

/** Along the rows first, then along the columns. At the edges the window has only the cells that there are. */
function alongBoth(data: Float32Array, width: number, height: number, radius: number, window: Window) {
  if (radius <= 0) return data.slice();
  const rows = new Float32Array(data.length);
  const result = new Float32Array(data.length);
  for (let y = 0; y < height; y++)
    for (let x = 0; x < width; x++) {
      const line = (index: number) => data[y * width + index];
      rows[y * width + x] = window(line, Math.max(0, x - radius), Math.min(width - 1, x + radius));
    }
  for (let y = 0; y < height; y++)
    for (let x = 0; x < width; x++) {
      const line = (index: number) => rows[index * width + x];
      result[y * width + x] = window(line, Math.max(0, y - radius), Math.min(height - 1, y + radius));
    }
  return result;
}

/** Without specks, and with soft edges. */
export function cleanupSkinAlpha(raw: Float32Array, width: number, height: number): SkinAlphaGridLike {
  const opened = morph(morph(raw, width, height, 1, true), width, height, 1, false);
  return { data: boxBlur(opened, width, height, 2), width, height };
}
