import { displayedFrame, invert, type AffineMap, type Size } from '#shared/displayed-frame';
import { defaultGeometry, type CropRect, type EditGeometry, type Rotation } from '#shared/editor-types';
import type { RgbFrame } from '#shared/pixel-frames';

/**
 * The picture as the user framed it: turned, straightened, cropped. Without any of it the answer holds the
 * caller's own buffer, otherwise a new one or `into`, when that has room: on a large picture fresh memory
 * costs far more than the copy. To be called off the event loop.
 */
export function applyGeometry(
  rgb: Float32Array,
  width: number,
  height: number,
  geometry: EditGeometry,
  into?: Float32Array,
): RgbFrame {
  const { rotation, straightenDeg, crop } = geometry;
  if (rotation === 0 && !straightenDeg && !crop) return { rgb, width, height };
  const frame = displayedFrame({ width, height }, geometry);
  const length = 3 * frame.width * frame.height;
  const target = into && into.length >= length ? into.subarray(0, length) : new Float32Array(length);
  const render = straightenDeg ? sampleBetweenPixels : copyPixels;
  render(rgb, frame.picture, target, frame, invert(frame.fromPicture));
  return { rgb: target, width: frame.width, height: frame.height };
}

export const rotateRgb = (rgb: Float32Array, width: number, height: number, rotation: Rotation): RgbFrame =>
  applyGeometry(rgb, width, height, { ...defaultGeometry(), rotation });

export const cropRgb = (rgb: Float32Array, width: number, height: number, crop: CropRect): RgbFrame =>
  applyGeometry(rgb, width, height, { ...defaultGeometry(), crop });

/** For quarter turns and crops, which move pixels onto pixels. */
function copyPixels(
  source: Float32Array,
  picture: Size,
  target: Float32Array,
  { width, height }: Size,
  toPicture: AffineMap,
) {
  const { a, b, c, d, e, f } = toPicture;
  const rowOf = (x: number, y: number) => 3 * (y * picture.width + x);
  // The pixel under the frame's first one, and the ways to the next in the row and in the column.
  const first = rowOf(Math.floor((a + c) / 2 + e), Math.floor((b + d) / 2 + f));
  const across = rowOf(Math.round(a), Math.round(b));
  const down = rowOf(Math.round(c), Math.round(d));
  if (across === 3) {
    for (let y = 0; y < height; y++) {
      const from = first + y * down;
      target.set(source.subarray(from, from + 3 * width), 3 * y * width);
    }
    return;
  }
  // A turned row is a column of the source: small blocks keep both sides in the processor's cache.
  for (let top = 0; top < height; top += BLOCK) {
    for (let left = 0; left < width; left += BLOCK) {
      const right = Math.min(width, left + BLOCK);
      for (let y = top; y < Math.min(height, top + BLOCK); y++) {
        let to = 3 * (y * width + left);
        let from = first + y * down + left * across;
        for (let x = left; x < right; x++, to += 3, from += across) {
          target[to] = source[from]!;
          target[to + 1] = source[from + 1]!;
          target[to + 2] = source[from + 2]!;
        }
      }
    }
  }
}

const BLOCK = 32;

/** Bilinear between pixel centres; black where the turned picture leaves the frame uncovered. */
function sampleBetweenPixels(
  source: Float32Array,
  picture: Size,
  target: Float32Array,
  { width, height }: Size,
  toPicture: AffineMap,
) {
  target.fill(0);
  const { a, b, c, d, e, f } = toPicture;
  const lastX = picture.width - 1;
  const lastY = picture.height - 1;
  let to = 0;
  for (let v = 0.5; v < height; v++) {
    for (let u = 0.5; u < width; u++, to += 3) {
      const px = a * u + c * v + e;
      const py = b * u + d * v + f;
      if (px < 0 || py < 0 || px > picture.width || py > picture.height) continue;
      const left = Math.floor(px - 0.5);
      const top = Math.floor(py - 0.5);
      const s = px - 0.5 - left;
      const t = py - 0.5 - top;
      const x0 = left < 0 ? 0 : left;
      const x1 = left < lastX ? left + 1 : lastX;
      const row0 = (top < 0 ? 0 : top) * picture.width;
      const row1 = (top < lastY ? top + 1 : lastY) * picture.width;
      const topLeft = 3 * (row0 + x0);
      const topRight = 3 * (row0 + x1);
      const bottomLeft = 3 * (row1 + x0);
      const bottomRight = 3 * (row1 + x1);
      for (let channel = 0; channel < 3; channel++) {
        const upper = source[topLeft + channel]! * (1 - s) + source[topRight + channel]! * s;
        const lower = source[bottomLeft + channel]! * (1 - s) + source[bottomRight + channel]! * s;
        target[to + channel] = upper * (1 - t) + lower * t;
      }
    }
  }
}
