import { expect, test } from 'vitest';
import { alphaByColour } from './sky-edges';

test('where the odds leave it open, the picture tells how much of a pixel is sky', async () => {
  const [width, height] = [128, 64];
  // Sky on the right; in the pixels at column 64 there is some of both.
  const lightAt = (x: number) => (x < 64 ? 0.15 : x === 64 ? 0.5 : 0.85);
  const rgb = Float32Array.from({ length: 3 * width * height }, (_, i) => lightAt(Math.floor(i / 3) % width));
  const odds = Float32Array.from(
    { length: 64 * 32 },
    (_, i) => Math.sign(Math.trunc(((i % 64) - 31.5) / 2)) * 9,
  );
  const { data } = await alphaByColour({ rgb, width, height }, { data: odds, width: 64, height: 32 });
  const alpha = (x: number) => data[32 * width + x];
  expect([alpha(20), alpha(58), alpha(70), alpha(110)].map((value) => Number(value.toFixed(1)))).toEqual([
    0, 0, 1, 1,
  ]);
  expect(alpha(64)).toBeGreaterThan(0.35);
  expect(alpha(64)).toBeLessThan(0.65);
});
