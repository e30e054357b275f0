import type { RgbFrame } from '#shared/pixel-frames';
import { DRAG_PROXY_LONG_EDGE } from '#shared/preview-stage';

export { DRAG_PROXY_LONG_EDGE };

export interface DragProxySize {
  width: number;
  height: number;
  scale: number;
}
export type DragProxy = RgbFrame;

/** Never larger than the frame. */
export function computeDragProxySize(width: number, height: number, longEdge: number): DragProxySize {
  const scale = Math.min(1, longEdge / Math.max(width, height));
  const scaled = (side: number) => Math.max(1, Math.round(side * scale));
  return { width: scaled(width), height: scaled(height), scale };
}

export function buildDragProxyFromRgb(rgb: Float32Array, width: number, height: number): DragProxy {
  const size = computeDragProxySize(width, height, DRAG_PROXY_LONG_EDGE);
  return {
    width: size.width,
    height: size.height,
    rgb: size.scale === 1 ? rgb : downscaleRgbFloat32(rgb, width, height, size.width, size.height),
  };
}

/** Each new pixel is the mean of the area it covers. */
export function downscaleRgbFloat32(
  rgb: Float32Array,
  width: number,
  height: number,
  targetWidth: number,
  targetHeight: number,
): Float32Array {
  const columns = coverage(width, targetWidth);
  const rows = coverage(height, targetHeight);
  const target = new Float32Array(targetWidth * targetHeight * 3);
  const line = new Float32Array(width * 3);

  for (let y = 0; y < targetHeight; y++) {
    // First down, so that the frame is read row by row.
    line.fill(0);
    for (let row = rows.first[y]!, last = rows.last[y]!; row <= last; row++) {
      const share = rows.share(y, row);
      for (let i = 0, at = row * width * 3; i < line.length; i++) line[i]! += rgb[at + i]! * share;
    }
    for (let x = 0, to = y * targetWidth * 3; x < targetWidth; x++, to += 3) {
      let r = 0;
      let g = 0;
      let b = 0;
      for (let column = columns.first[x]!, last = columns.last[x]!; column <= last; column++) {
        const share = columns.share(x, column);
        r += line[column * 3]! * share;
        g += line[column * 3 + 1]! * share;
        b += line[column * 3 + 2]! * share;
      }
      target[to] = r;
      target[to + 1] = g;
      target[to + 2] = b;
    }
  }
  return target;
}

/** Which pixels each new one covers along one side, and with what weight. */
function coverage(from: number, to: number) {
  const step = from / to;
  const indices = Array.from({ length: to }, (_, index) => index);
  return {
    first: indices.map((index) => Math.floor(index * step)),
    last: indices.map((index) => Math.min(from, Math.ceil((index + 1) * step)) - 1),
    share: (index: number, pixel: number) =>
      (Math.min((index + 1) * step, pixel + 1) - Math.max(index * step, pixel)) / step,
  };
}

export function upscaleRgbaNearest(
  rgba: Uint8ClampedArray,
  width: number,
  height: number,
  targetWidth: number,
  targetHeight: number,
): Uint8ClampedArray {
  const target = new Uint8ClampedArray(targetWidth * targetHeight * 4);
  const from = new Uint32Array(rgba.buffer, rgba.byteOffset, width * height);
  const to = new Uint32Array(target.buffer);
  for (let y = 0; y < targetHeight; y++) {
    const row = Math.floor(((y + 0.5) * height) / targetHeight) * width;
    for (let x = 0; x < targetWidth; x++) {
      to[y * targetWidth + x] = from[row + Math.floor(((x + 0.5) * width) / targetWidth)]!;
    }
  }
  return target;
}
