// Only callers from outside the application use this module.

import { jpegLuma } from './luma';

// All of these compare two pictures of the same size, with three bytes a pixel.

export function meanAbsRgb(reference: Uint8Array, test: Uint8Array): number {
  return reference.reduce((sum, value, i) => sum + Math.abs(value - test[i]), 0) / reference.length;
}

const luma = (rgb: Uint8Array, at: number) => jpegLuma(rgb[at], rgb[at + 1], rgb[at + 2]);
const blueChroma = (rgb: Uint8Array, at: number) =>
  -0.168736 * rgb[at] - 0.331264 * rgb[at + 1] + 0.5 * rgb[at + 2];
const redChroma = (rgb: Uint8Array, at: number) =>
  0.5 * rgb[at] - 0.418688 * rgb[at + 1] - 0.081312 * rgb[at + 2];

export function chromaMeanAbs(
  reference: Uint8Array,
  test: Uint8Array,
  width: number,
  height: number,
): number {
  let sum = 0;
  for (let at = 0; at < 3 * width * height; at += 3) {
    for (const chroma of [blueChroma, redChroma]) sum += Math.abs(chroma(reference, at) - chroma(test, at));
  }
  return sum / (2 * width * height);
}

const WINDOW = 8;
const C1 = (0.01 * 255) ** 2;
const C2 = (0.03 * 255) ** 2;

/** Structural similarity, the mean of windows side by side: 1 for the same picture. */
export function lumaSsim(reference: Uint8Array, test: Uint8Array, width: number, height: number): number {
  let sum = 0;
  let windows = 0;
  for (let top = 0; top < height; top += WINDOW) {
    for (let left = 0; left < width; left += WINDOW) {
      let [count, a, b, aa, bb, ab] = [0, 0, 0, 0, 0, 0];
      for (let y = top; y < Math.min(height, top + WINDOW); y++) {
        for (let x = left; x < Math.min(width, left + WINDOW); x++) {
          const first = luma(reference, 3 * (y * width + x));
          const second = luma(test, 3 * (y * width + x));
          count++;
          a += first;
          b += second;
          aa += first * first;
          bb += second * second;
          ab += first * second;
        }
      }
      const [meanA, meanB] = [a / count, b / count];
      const covariance = ab / count - meanA * meanB;
      const variances = aa / count - meanA * meanA + bb / count - meanB * meanB;
      sum +=
        ((2 * meanA * meanB + C1) * (2 * covariance + C2)) /
        ((meanA * meanA + meanB * meanB + C1) * (variances + C2));
      windows++;
    }
  }
  return sum / windows;
}
