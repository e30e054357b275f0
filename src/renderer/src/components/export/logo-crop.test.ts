import { expect, test } from 'vitest';
import { resizeLogoCrop, startLogoCrop } from './logo-crop';

const smallest = { width: 0.1, height: 0.2 };
const start = { x: 0.1, y: 0.2, width: 0.6, height: 0.6 };

test.each([
  ['move', 9, -9, [0.4, 0, 0.6, 0.6]],
  ['se', -9, -9, [0.1, 0.2, 0.1, 0.2]],
  ['se', 9, 9, [0.1, 0.2, 0.9, 0.8]],
  ['nw', 9, 9, [0.6, 0.6, 0.1, 0.2]],
  ['ne', 0.1, -9, [0.1, 0, 0.7, 0.8]],
  ['sw', -0.05, 0.1, [0.05, 0.2, 0.65, 0.7]],
] as const)('a drag of "%s" by %d and %d stays on the logo', (mode, dx, dy, expected) => {
  const { x, y, width, height } = resizeLogoCrop(mode, start, dx, dy, smallest);
  [x, y, width, height].forEach((value, index) => expect(value).toBeCloseTo(expected[index]));
});

test('a narrow logo begins inside itself', () => {
  expect(startLogoCrop({ width: 0.01, height: 1 })).toEqual({ x: 0.08, y: 0, width: 0.84, height: 1 });
});
