import { expect, test } from 'vitest';
import { isSky } from './sky-points';

test('too bright to show anything, a sky is known by what lies lower in it', () => {
  const size = { width: 10, height: 10 };
  const chosen = new Float32Array(100).fill(1);
  const judge = (oddsAt: (row: number) => number, answer = chosen) =>
    isSky(
      { data: Float32Array.from({ length: 100 }, (_, at) => oddsAt(Math.floor(at / 10))), ...size },
      answer,
    );
  expect(judge((row) => (row < 7 ? -2 : 1.5))).toBe(true);
  expect(
    judge(() => -0.5),
    'a wall',
  ).toBe(false);
  // Something else lies between: what is above it is judged by itself.
  const divided = chosen.map((_, at) => (Math.floor(at / 10) === 6 ? -1 : 1));
  expect(judge((row) => (row < 7 ? -2 : 1.5), divided)).toBe(false);
});
