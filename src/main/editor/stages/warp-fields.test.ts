/*
 * Bends synthetic frames with known fields and checks the pixels against the function that
 * `warpOf` gives for the same fields. In the first test a pixel's colour is its own place in the
 * photo, so a bent frame tells directly where each pixel was read. The second covers a buffer
 * beside the fields and overshoot at a hard edge.
 */
import { expect, test } from 'vitest';
import type { WarpField } from '#pellux-native';
import { compose, invert, mapPoint, scaling, type AffineMap } from '#shared/affine-map';
import { UNIT } from '#shared/displayed-frame';
import { bendFrame, warpOf } from './warp-fields';
import { wholePhoto } from './stage';

const PHOTO = { width: 300, height: 200 };

/** A bump in the middle of a grid that lies tilted on the photo. */
function bump(x: number, y: number, push: number): WarpField {
  const size = 33;
  const [cos, sin] = [Math.cos(0.5), Math.sin(0.5)];
  const offsets = new Float32Array(2 * size * size);
  for (let row = 0, at = 0; row < size; row++) {
    for (let column = 0; column < size; column++, at += 2) {
      // 1 at node 16, 16 and 0 from 16 nodes away; at 8 nodes it is (1 - 64 / 256)² = 0.5625.
      const share = Math.max(0, 1 - ((column - 16) ** 2 + (row - 16) ** 2) / 256) ** 2;
      // Offsets are fractions of the photo: a push of 6 is 6 / 300 = 0.02 across and 3 / 200 =
      // 0.015 down.
      offsets.set([(share * push) / PHOTO.width, (share * push) / 2 / PHOTO.height], at);
    }
  }
  // A turn by 0.5 radians with three photo pixels to a node, so the bump reaches 48 pixels from
  // its middle.
  const pixelsToGrid = { a: cos / 3, b: sin / 3, c: -sin / 3, d: cos / 3, e: 0, f: 0 };
  const middle = mapPoint(pixelsToGrid, { x, y });
  // Shifts the grid so that the given place falls on its middle node.
  Object.assign(pixelsToGrid, { e: 16 - middle.x, f: 16 - middle.y });
  return { photoToGrid: compose(scaling(UNIT, PHOTO), pixelsToGrid), columns: size, rows: size, offsets };
}

/** Each pixel tells its place in the photo, in red and green. */
function places(width: number, height: number, toPhoto: AffineMap) {
  const rgb = new Float32Array(3 * width * height);
  for (let i = 0; i < width * height; i++) {
    const { x, y } = mapPoint(toPhoto, { x: (i % width) + 0.5, y: Math.floor(i / width) + 0.5 });
    rgb.set([x, y, 0.5], 3 * i);
  }
  return rgb;
}

/**
 * Their middles lie about 36 pixels apart, so the bumps overlap and their offsets must add up.
 */
const fields = [bump(120, 90, 6), bump(150, 110, -5)];

test.each<[string, number, number, AffineMap]>([
  ['the whole photo', 300, 200, scaling(UNIT, PHOTO)],
  ['a turned part of it, twice as large', 180, 240, { a: 0, b: 600, c: -400, d: 0, e: 300, f: -140 }],
])('%s shows each place where the warp tells', async (_, width, height, photoToBuffer) => {
  const toPhoto = invert(photoToBuffer);
  const rgb = places(width, height, toPhoto);
  const frame = { rgb, width, height, owned: false };
  const result = await bendFrame(frame, fields, { ...wholePhoto(frame), photoToBuffer });
  expect(result.warp).toBe(warpOf(fields));

  let [moved, apart] = [0, 0];
  for (let i = 0; i < width * height; i++) {
    const [x, y] = [i % width, Math.floor(i / width)];
    // Near the border a pixel may come from outside the buffer: 6 photo pixels are 12 where it is
    // twice as large.
    if (x < 12 || y < 12 || x >= width - 12 || y >= height - 12) continue;
    const here = { x: rgb[3 * i], y: rgb[3 * i + 1] };
    const from = result.warp!(here);
    const now = result.rgb!.subarray(3 * i, 3 * i + 3);
    apart = Math.max(apart, Math.abs(now[0] - from.x), Math.abs(now[1] - from.y));
    if (Math.hypot(from.x - here.x, from.y - here.y) > 0.01) moved++;
  }
  expect(apart).toBeLessThan(2e-5);
  // Guards against a warp that does nothing, which would pass the check above.
  expect(moved).toBeGreaterThan(500);
});

test('a buffer that no field reaches is handed on, and a hard edge gets no seam', async () => {
  const frame = { rgb: new Float32Array(3 * 100 * 60), width: 100, height: 60, owned: false };
  // Shows the photo from pixel 250, 170 to its lower right corner, beyond both grids.
  const corner = { a: 600, b: 0, c: 0, d: 400, e: -500, f: -340 };
  const context = { ...wholePhoto(frame), photoToBuffer: corner };
  expect((await bendFrame(frame, fields, context)).rgb).toBe(frame.rgb);

  for (let i = 0; i < 6000; i++) frame.rgb.fill(i % 100 < 40 ? 0.2 : 0.7, 3 * i, 3 * i + 3);
  // The bump's middle falls on column 40, right on the edge between 0.2 and 0.7.
  const { rgb } = await bendFrame(frame, [bump(120, 90, 6)], wholePhoto(frame));
  const values = [...rgb!];
  expect(Math.min(...values)).toBeCloseTo(0.2, 6);
  expect(Math.max(...values)).toBeCloseTo(0.7, 6);
});
