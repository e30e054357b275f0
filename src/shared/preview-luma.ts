import { luma } from './luma';

/** A larger decode that changes the brightness by more is worth a line in the log. */
export const LUMA_JUMP_LOG_THRESHOLD = 0.12;

/** Of RGBA bytes as they are stored; 0..1. */
export function meanRec709Luma(pixels: Uint8Array | Uint8ClampedArray): number {
  const end = pixels.length - (pixels.length % 4);
  if (end === 0) return 0;
  let [red, green, blue] = [0, 0, 0];
  for (let at = 0; at < end; at += 4) {
    red += pixels[at];
    green += pixels[at + 1];
    blue += pixels[at + 2];
  }
  return luma(red, green, blue) / ((end / 4) * 255);
}

export const lumaJumpRatio = (before: number, after: number): number =>
  Math.abs(after - before) / Math.max(Math.abs(before), Math.abs(after), 1e-6);
