/*
 * Checks the sizes computed for a proxy, the averaging when a frame shrinks and the choice of
 * pixels when one grows.
 */
import { expect, test } from 'vitest';
import {
  buildDragProxyFromRgb,
  computeDragProxySize,
  downscaleRgbFloat32,
  upscaleRgbaNearest,
} from './drag-proxy';

test('the proxy keeps the proportions and is never enlarged', () => {
  expect(computeDragProxySize(1600, 1200, 640)).toEqual({ width: 640, height: 480, scale: 0.4 });
  expect(computeDragProxySize(640, 480, 640)).toEqual({ width: 640, height: 480, scale: 1 });
  // The height would be 2 * 0.16 = 0.32 and round to 0; it is held at 1.
  expect(computeDragProxySize(4000, 2, 640)).toMatchObject({ width: 640, height: 1 });
  const proxy = buildDragProxyFromRgb(new Float32Array(1600 * 1200 * 3).fill(0.5), 1600, 1200);
  expect([proxy.width, proxy.height, proxy.rgb.length]).toEqual([640, 480, 640 * 480 * 3]);
});

test('each pixel is the mean of what it covers, also where that ends inside a pixel', () => {
  // All three channels of a pixel hold its column, 0 to 4, so rows are alike and the first channel
  // is enough to compare.
  const ramp = Float32Array.from({ length: 5 * 5 * 3 }, (_, index) => Math.floor(index / 3) % 5);
  const small = downscaleRgbFloat32(ramp, 5, 5, 2, 2);
  // 0, 1 and half of 2 against half of 2, 3 and 4.
  const [left, right] = [(0 + 1 + 0.5 * 2) / 2.5, (0.5 * 2 + 3 + 4) / 2.5];
  [left, right, left, right].forEach((value, pixel) => expect(small[pixel * 3]).toBeCloseTo(value, 5));
});

test('enlarging takes the nearest pixel', () => {
  // The centres of the four new pixels fall on 0.25, 0.75, 1.25 and 1.75 of the old row, so both
  // old pixels appear twice.
  const two = new Uint8ClampedArray([200, 100, 50, 255, 1, 2, 3, 255]);
  const four = upscaleRgbaNearest(two, 2, 1, 4, 1);
  expect([...four]).toEqual([...two.slice(0, 4), ...two.slice(0, 4), ...two.slice(4), ...two.slice(4)]);
});
