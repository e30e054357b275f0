import { invert, mapPoint, type AffineMap } from '#shared/affine-map';
import type { Size } from '#shared/rect';

/**
 * Makes black what the picture shows beside a levelled photo, as on the screen. Until then it is mirrored there, so that
 * nothing black comes in where the photo is bent.
 */
export function blackenBesidePhoto(
  pixels: Uint8Array | Uint8ClampedArray,
  { width, height }: Size,
  /** From fractions of the photo to these pixels. */
  photoToPixels: AffineMap,
) {
  const toPhoto = invert(photoToPixels);
  const isBeside = (x: number, y: number) => {
    const at = mapPoint(toPhoto, { x: x + 0.5, y: y + 0.5 });
    return Math.min(at.x, at.y) < 0 || Math.max(at.x, at.y) > 1;
  };
  const corners = [0, width - 1].flatMap((x) => [0, height - 1].map((y) => [x, y] as const));
  if (!corners.some(([x, y]) => isBeside(x, y))) return;

  const channels = pixels.length / (width * height);
  for (let y = 0; y < height; y++) {
    const [from, to] = photoInRow(toPhoto, y + 0.5, width);
    const row = y * width;
    pixels.fill(0, channels * row, channels * (row + from));
    pixels.fill(0, channels * (row + to), channels * (row + width));
    if (channels < 4) continue;
    for (let x = row; x < row + from; x++) pixels[4 * x + 3] = 255;
    for (let x = row + to; x < row + width; x++) pixels[4 * x + 3] = 255;
  }
}

/** The first pixel of the row whose middle lies in the photo, and the one after the last. */
function photoInRow({ a, b, c, d, e, f }: AffineMap, y: number, width: number): [number, number] {
  let [from, to] = [0.5, width - 0.5];
  for (const [step, start] of [
    [a, c * y + e],
    [b, d * y + f],
  ]) {
    if (step === 0) {
      if (start < 0 || start > 1) return [0, 0];
      continue;
    }
    const ends = [-start / step, (1 - start) / step];
    from = Math.max(from, Math.min(...ends));
    to = Math.min(to, Math.max(...ends));
  }
  return from > to ? [0, 0] : [Math.ceil(from - 0.5), Math.floor(to - 0.5) + 1];
}
