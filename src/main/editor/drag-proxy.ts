/*
 * Computes how large a frame may be within a long edge, shrinks it to that size with the native
 * shrinkFrame, and enlarges RGBA pixels again without blending them.
 */
import { shrinkFrame } from '#pellux-native';
import type { RgbFrame } from '#shared/pixel-frames';
import { DRAG_PROXY_LONG_EDGE } from '#shared/preview-stage';

export { DRAG_PROXY_LONG_EDGE };

export interface DragProxySize {
  width: number;
  height: number;
  /**
   * The ratio before rounding. A side held at 1 departs from it: 4000 by 2 within 640 gives 0.16,
   * but a height of 1.
   */
  scale: number;
}
export type DragProxy = RgbFrame;

/** Never larger than the frame. */
export function computeDragProxySize(width: number, height: number, longEdge: number): DragProxySize {
  const scale = Math.min(1, longEdge / Math.max(width, height));
  const scaled = (side: number) => Math.max(1, Math.round(side * scale));
  return { width: scaled(width), height: scaled(height), scale };
}

/** The same frame within a long edge; one that fits is not copied. */
export function shrinkToFit(rgb: Float32Array, width: number, height: number, longEdge: number): RgbFrame {
  const { scale, ...size } = computeDragProxySize(width, height, longEdge);
  // At scale 1 the caller gets its own array back, so writing to the result changes the original.
  return { ...size, rgb: scale === 1 ? rgb : shrinkFrame(rgb, width, height, size.width, size.height) };
}

export const buildDragProxyFromRgb = (rgb: Float32Array, width: number, height: number): DragProxy =>
  shrinkToFit(rgb, width, height, DRAG_PROXY_LONG_EDGE);

export const downscaleRgbFloat32 = shrinkFrame;

export function upscaleRgbaNearest(
  rgba: Uint8ClampedArray,
  width: number,
  height: number,
  targetWidth: number,
  targetHeight: number,
): Uint8ClampedArray {
  const target = new Uint8ClampedArray(targetWidth * targetHeight * 4);
  // A pixel's four bytes are copied as one number. The view needs a byteOffset divisible by 4, or
  // its constructor throws.
  const from = new Uint32Array(rgba.buffer, rgba.byteOffset, width * height);
  const to = new Uint32Array(target.buffer);
  for (let y = 0; y < targetHeight; y++) {
    // Measured from the middle of the new pixel, so the result stays below height: from 2 rows to
    // 4, row 3 reads floor(1.75) = 1.
    const row = Math.floor(((y + 0.5) * height) / targetHeight) * width;
    for (let x = 0; x < targetWidth; x++) {
      to[y * targetWidth + x] = from[row + Math.floor(((x + 0.5) * width) / targetWidth)]!;
    }
  }
  return target;
}
