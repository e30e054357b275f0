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
  const { taps, pixels, shares } = coverage(width, targetWidth);
  const rows = coverage(height, targetHeight);
  const target = new Float32Array(targetWidth * targetHeight * 3);
  const line = new Float64Array(width * 3);

  for (let y = 0; y < targetHeight; y++) {
    line.fill(0);
    // Four rows at once: going through the line for each of them takes three times as long.
    for (let tap = y * rows.taps; tap < (y + 1) * rows.taps; tap += 4) {
      addRows(line, rgb, rows.pixels.subarray(tap, tap + 4), rows.shares.subarray(tap, tap + 4));
    }
    for (let x = 0, tap = 0, to = y * targetWidth * 3; x < targetWidth; x++, to += 3) {
      let r = 0;
      let g = 0;
      let b = 0;
      for (const end = tap + taps; tap < end; tap++) {
        const share = shares[tap]!;
        const from = pixels[tap]! * 3;
        r += line[from]! * share;
        g += line[from + 1]! * share;
        b += line[from + 2]! * share;
      }
      target[to] = r;
      target[to + 1] = g;
      target[to + 2] = b;
    }
  }
  return target;
}

function addRows(line: Float64Array, rgb: Float32Array, rows: Int32Array, shares: Float64Array) {
  const [s0, s1, s2, s3] = shares as unknown as Four;
  const [r0, r1, r2, r3] = rows.map((row) => row * line.length) as unknown as Four;
  for (let i = 0; i < line.length; i++) {
    line[i]! += rgb[r0 + i]! * s0 + rgb[r1 + i]! * s1 + rgb[r2 + i]! * s2 + rgb[r3 + i]! * s3;
  }
}
type Four = [number, number, number, number];

/** Which pixels each new one covers along one side, and what share of it each has; a multiple of four. */
function coverage(from: number, to: number) {
  const step = from / to;
  const taps = 4 * Math.ceil((Math.ceil(step) + 1) / 4);
  const pixels = new Int32Array(to * taps);
  const shares = new Float64Array(to * taps);
  for (let index = 0; index < to; index++) {
    const start = index * step;
    for (let tap = 0; tap < taps; tap++) {
      const pixel = Math.floor(start) + tap;
      const covered = Math.min(start + step, pixel + 1) - Math.max(start, pixel);
      pixels[index * taps + tap] = Math.min(pixel, from - 1);
      shares[index * taps + tap] = Math.max(0, covered) / step;
    }
  }
  return { taps, pixels, shares };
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
