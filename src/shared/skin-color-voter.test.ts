import { expect, test } from 'vitest';
import { boxBlur, cleanupSkinAlpha, morph, sampleBilinear, skinColorConf } from './skin-color-voter';

test.each([
  ['skin', [220, 170, 140], 0.8, 1],
  ['leaves', [40, 160, 60], 0, 0.05],
  ['the sky', [40, 90, 200], 0, 0.05],
  ['white', [255, 255, 255], 0, 0.05],
  ['grey', [128, 128, 128], 0, 0.05],
  ['a beige wall', [210, 195, 170], 0.05, 0.06],
])('%s', (_, [r, g, b], least, most) => {
  const confidence = skinColorConf(r, g, b);
  expect(confidence).toBeGreaterThanOrEqual(least);
  expect(confidence).toBeLessThanOrEqual(most);
});

test('grids keep their level at the edges', () => {
  const grid = new Float32Array([1, 2, 3, 4]);
  const corners = [
    [0, 0],
    [1, 0],
    [0, 1],
    [1, 1],
  ];
  expect(corners.map(([x, y]) => sampleBilinear(grid, 2, 2, x, y))).toEqual([1, 2, 3, 4]);
  expect(sampleBilinear([0, 0, 0, 4], 2, 2, 0.5, 0.5)).toBe(1);
  const row = boxBlur(new Float32Array([0, 0, 0, 1, 1, 1, 1]), 7, 1, 2);
  expect([row[1], row[2], row[5]]).toEqual([0.25, Math.fround(0.4), 1]);
  const all = new Float32Array(9).fill(1);
  expect(morph(all, 3, 3, 1, true)).toEqual(all);
});

test('specks vanish, and faces get soft edges', () => {
  const raw = new Float32Array(81);
  raw[10] = 1;
  for (const y of [4, 5, 6]) raw.fill(1, 9 * y + 4, 9 * y + 7);
  const { data, width, height } = cleanupSkinAlpha(raw, 9, 9);
  expect([data[10], width, height]).toEqual([0, 9, 9]);
  expect(data[9 * 5 + 5]).toBeCloseTo(0.36);
});
