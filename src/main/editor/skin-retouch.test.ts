import { existsSync } from 'node:fs';
import { expect, test } from 'vitest';
import type { MattePlane } from '#shared/matte-types';
import { applySkinRetouch, findSkinRetouch, skinBlobs } from './skin-retouch';
import { retouchPatch } from './skin-retouch-engine';
import { skinRetouchOnnxPath } from './skin-retouch-model';

const model = skinRetouchOnnxPath();
const hasModel = existsSync(model);

const grid = (width: number, height: number, isSkin: (x: number, y: number) => boolean): MattePlane => ({
  data: Float32Array.from({ length: width * height }, (_, i) =>
    Number(isSkin(i % width, Math.floor(i / width))),
  ),
  width,
  height,
});
const within = (x: number, y: number, side: number) => (column: number, row: number) =>
  column >= x && column < x + side && row >= y && row < y + side;

/** Skin with spots. */
function spotted(width: number, height: number) {
  return Float32Array.from({ length: 3 * width * height }, (_, i) => {
    const [x, y] = [Math.floor(i / 3) % width, Math.floor(i / 3 / width)];
    const spot = Math.hypot((x % 24) - 12, (y % 24) - 12) < 3 ? 0.06 : 0;
    return [0.8, 0.62, 0.52][i % 3] - spot;
  });
}

test('skin is found in regions, the largest first, without specks', () => {
  const two = grid(30, 10, (x, y) => within(1, 1, 8)(x, y) || within(20, 3, 4)(x, y));
  expect(skinBlobs(two)).toMatchObject([{ gx0: 1, gx1: 8, gy0: 1, gy1: 8, area: 64 }, { area: 16 }]);
  expect(skinBlobs(grid(200, 200, within(0, 0, 1)))).toEqual([]);
});

test('without strength or skin, the frame comes back itself', async () => {
  const frame = spotted(32, 32);
  const everywhere = grid(8, 8, () => true);
  const retouch = (skin: MattePlane, strength: number) =>
    applySkinRetouch(frame, 32, 32, skin, strength, 'no model');
  expect(await retouch(everywhere, 0)).toBe(frame);
  expect(await retouch({ data: new Float32Array(), width: 0, height: 0 }, 1)).toBe(frame);
  expect(
    await retouch(
      grid(32, 32, () => false),
      1,
    ),
  ).toBe(frame);
  await expect(retouch(everywhere, 1)).rejects.toThrow();
});

test.skipIf(!hasModel)('skin alone is evened, and the input stays as it is', async () => {
  const frame = spotted(96, 96);
  const given = frame.slice();
  const retouched = await applySkinRetouch(frame, 96, 96, grid(32, 32, within(0, 0, 12)), 1, model);
  expect(frame).toEqual(given);
  expect(retouched.every((value) => value >= 0 && value <= 1)).toBe(true);
  expect(retouched).not.toEqual(frame);
  expect(retouched.subarray(3 * 96 * 64)).toEqual(frame.subarray(3 * 96 * 64));

  const patch = spotted(50, 40);
  const even = await retouchPatch(model, patch, 50, 40);
  expect(even).toHaveLength(patch.length);
  expect(await retouchPatch(model, patch, 50, 40)).toEqual(even);
  await expect(retouchPatch(model, new Float32Array(10), 4, 4)).rejects.toThrow();
});

test.skipIf(!hasModel)('a face is evened alike, however much of the photo it fills', async () => {
  const [width, height] = [600, 400];
  const skin = grid(60, 40, within(0, 0, 60));
  const face = (side: number) => ({
    ...{ left: 0.5 - side / 2 / width, right: 0.5 + side / 2 / width },
    ...{ top: 0.5 - side / 2 / height, bottom: 0.5 + side / 2 / height, score: 1 },
  });
  /** Where a spot of the same share of the face lies. */
  const lift = async (side: number) => {
    const radius = side * 0.02;
    const rgb = Float32Array.from({ length: 3 * width * height }, (_, i) => {
      const [x, y] = [Math.floor(i / 3) % width, Math.floor(i / 3 / width)];
      return [0.8, 0.62, 0.52][i % 3] - (Math.hypot(x - width / 2, y - height / 2) < radius ? 0.06 : 0);
    });
    const found = (await findSkinRetouch({ rgb, width, height }, skin, [face(side)], model))!;
    const middle = Math.floor(found.height / 2) * found.width + Math.floor(found.width / 2);
    return found.data[3 * middle];
  };
  const [small, large] = [await lift(150), await lift(350)];
  expect(small).toBeGreaterThan(5);
  expect(Math.abs(small / large - 1)).toBeLessThan(0.35);
});
