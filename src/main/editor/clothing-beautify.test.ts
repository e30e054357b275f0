import { expect, test } from 'vitest';
import type { ClothingScope } from '#shared/process-params';
import { applyClothingBeautify, clothingStrengthCurve } from './clothing-beautify';

const WIDTH = 64;
const HEIGHT = 48;
const isCloth = (x: number) => x >= 16 && x < 48;
const cells = (valueAt: (x: number, y: number) => number) =>
  Float32Array.from({ length: WIDTH * HEIGHT }, (_, at) => valueAt(at % WIDTH, Math.floor(at / WIDTH)));
/** Ridges seven pixels apart, in light that falls off from the top. */
const shirt = (fall: number) =>
  cells((x, y) =>
    isCloth(x) ? 0.55 + 0.12 * Math.sin((x / WIDTH) * 18 * Math.PI) + (fall * y) / HEIGHT : 0.2,
  );

function smooth(grey: Float32Array, clothingScope: ClothingScope, fine: number, coarse: number) {
  const rgb = Float32Array.from({ length: 3 * grey.length }, (_, i) => grey[Math.floor(i / 3)]);
  const smoothed = applyClothingBeautify(rgb, WIDTH, HEIGHT, {
    clothingMask: cells((x) => (isCloth(x) ? 1 : 0)),
    upperMask: cells((x, y) => (isCloth(x) && y < 24 ? 1 : 0)),
    lowerMask: cells((x, y) => (isCloth(x) && y >= 24 ? 1 : 0)),
    maskWidth: WIDTH,
    maskHeight: HEIGHT,
    clothingScope,
    clothingFineWrinkleStrength: fine,
    clothingCoarseWrinkleStrength: coarse,
  });
  return { isSame: smoothed === rgb, at: (x: number, y: number) => smoothed[3 * (y * WIDTH + x)] };
}

test('folds get shallow, and the light on the body stays', () => {
  const given = shirt(0);
  expect(smooth(given, 'linked', 0, 0).isSame).toBe(true);
  const { at } = smooth(given, 'linked', 1, 0.4);
  expect(at(1, 0)).toBeCloseTo(0.2, 5);
  const contrast =
    Math.abs(at(20, 10) - at(22, 10)) / Math.abs(given[10 * WIDTH + 20] - given[10 * WIDTH + 22]);
  expect(contrast).toBeGreaterThan(0.2);
  expect(contrast).toBeLessThan(0.85);

  const lit = shirt(0.18);
  const smoothed = smooth(lit, 'linked', 1, 0.7);
  const fall = (smoothed.at(30, 40) - smoothed.at(30, 8)) / (lit[40 * WIDTH + 30] - lit[8 * WIDTH + 30]);
  expect(fall).toBeGreaterThan(0.55);
});

test('the chosen garment alone changes', () => {
  const given = shirt(0);
  const { at } = smooth(given, 'upper', 1, 1);
  const change = (y: number) => Math.abs(at(30, y) - given[y * WIDTH + 30]);
  expect(change(8)).toBeGreaterThan(0.001);
  expect(change(40)).toBeLessThan(0.35 * change(8));
});

test('no slider takes all of a fold', () => {
  const removed = [0, 0.25, 0.5, 0.75, 0.9, 1].map(clothingStrengthCurve);
  expect(removed).toEqual([...removed].sort((a, b) => a - b));
  expect([removed[0], removed[5] > 0.5, removed[5] <= 0.62]).toEqual([0, true, true]);
});
