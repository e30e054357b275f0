import { expect, test } from 'vitest';
import { createLocalAdjustmentLayer, type RadialBlurMode } from '#shared/local-adjustment';
import { applyLocalAdjustments } from './local-adjust';
import { applyRadialBlurRgb, maskCentroidNorm } from './radial-blur';

const pixel = (size: number, x: number, y: number) => {
  const rgb = new Float32Array(3 * size * size);
  rgb.fill(1, 3 * (y * size + x), 3 * (y * size + x) + 3);
  return rgb;
};
const blur = (rgb: Float32Array, size: number, mode: RadialBlurMode, amount = 1) =>
  applyRadialBlurRgb(rgb, size, size, { amount, mode, centerX: 0.5, centerY: 0.5 });

test('small frames blur as well, and without an amount not at all', () => {
  const corner = pixel(8, 0, 0);
  expect(blur(corner, 8, 'spin', 0)).toBe(corner);
  expect(blur(corner, 8, 'spin').some((value, i) => Math.abs(value - corner[i]) > 1e-5)).toBe(true);
  expect(blur(pixel(4, 3, 0), 4, 'zoom')[9]).toBeLessThan(1);
  expect(maskCentroidNorm([0, 0, 0, 0, 0, 0, 0, 0, 1], 3, 3)).toEqual({ x: 1, y: 1 });
  expect(maskCentroidNorm([0, 0], 2, 1)).toEqual({ x: 0.5, y: 0.5 });
});

test.each<[RadialBlurMode, (along: number) => [number, number]]>([
  ['spin', (angle) => [200 + 150 * Math.cos(angle), 200 + 150 * Math.sin(angle)]],
  ['zoom', (angle) => [200 + 150 * Math.exp(angle), 200]],
])('a %s draws an even streak, and only that', (mode, at) => {
  const size = 401;
  const streak = blur(pixel(size, 350, 200), size, mode);
  const light = (along: number) => {
    const [x, y] = at(along).map(Math.round);
    // It is a pixel wide and may fall between two.
    return [-1, 0, 1].reduce((sum, beside) => {
      const [column, row] = mode === 'spin' ? [x + beside, y] : [x, y + beside];
      return sum + streak[3 * (row * size + column)];
    }, 0);
  };
  const along = Array.from({ length: 13 }, (_, i) => light((i - 6) / 50));
  expect(Math.min(...along)).toBeGreaterThan(0.5 * Math.max(...along));
  expect([light(0.25), light(-0.25)]).toEqual([0, 0]);
  const sum = streak.reduce((total, value) => total + value, 0) / 3;
  expect(Math.abs(sum - 1)).toBeLessThan(0.15);
});

test('streaks stay within the mask, and its middle stands still', async () => {
  const size = 101;
  const noise = Float32Array.from({ length: 3 * size * size }, (_, i) => ((i * i * 13) % 1009) / 1009);
  const manualMask = { kind: 'radial', cx: 0.25, cy: 0.5, inner: 0.1, outer: 0.2 } as const;
  const layer = {
    ...createLocalAdjustmentLayer('radial-gradient', 'a', { manualMask }),
    radialBlurAmount: 1,
  };
  const blurred = await applyLocalAdjustments(noise, size, size, {
    layers: [layer],
    masks: { personMask: null, skyMatte: null, skinAlpha: null },
  });
  const changeAt = (x: number, y: number) =>
    Math.abs(blurred[3 * (y * size + x)] - noise[3 * (y * size + x)]);
  expect(changeAt(70, 50)).toBeLessThan(1e-6);
  expect(changeAt(25, 50)).toBeLessThan(0.05);
  expect(Math.max(...[56, 57, 58, 59].map((y) => changeAt(25, y)))).toBeGreaterThan(0.05);
});
