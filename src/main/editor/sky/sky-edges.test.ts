import { expect, test } from 'vitest';
import { alphaByColour, oddsByColour } from './sky-edges';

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

test('sky goes on between leaves, and ends where the decoder says so before mist', () => {
  const [width, height, horizon] = [320, 200, 80];
  // On the left trees, with a gap at column 60; on the right the sky turns into mist without an edge.
  const lightAt = (x: number, y: number) => {
    const isSky = y < horizon || (Math.abs(x - 60) < 5 && y < horizon + 24);
    if (x < 160) return isSky ? 0.85 : 0.2 + 0.1 * ((x + y) % 2);
    return 0.85 - 0.004 * Math.max(0, y - horizon);
  };
  const places = Array.from(
    { length: width * height },
    (_, at) => [at % width, Math.floor(at / width)] as const,
  );
  const rgb = Float32Array.from(places.flatMap(([x, y]) => Array<number>(3).fill(lightAt(x, y))));
  const odds = Float32Array.from(places, ([, y]) => (y < horizon ? 9 : -10));
  const found = oddsByColour({ rgb, width, height }, odds, null);
  const isSky = (x: number, y: number) => found[y * width + x] > 0;
  expect([isSky(60, 40), isSky(60, 95), isSky(100, 95), isSky(250, 40), isSky(250, 95)]).toEqual([
    true,
    true,
    false,
    true,
    false,
  ]);
});
