/*
 * Checks the crop box under a dragging hand and the angle between two directions. Boxes are
 * fractions of the frame, while ratios count in its pixels, so the frame's size matters as soon as
 * a ratio is set.
 */
import { expect, test } from 'vitest';
import { computeNextCropRect, turnBetween } from './crop-drag';

type Drag = Parameters<typeof computeNextCropRect>;
const start = { x: 0.25, y: 0.25, width: 0.5, height: 0.5 };

// The last list is x, y, width and height; the frame is always 1000 high. For the last row, the
// room below is 0.75 of that, 750 pixels, and a square of 750 takes 0.375 of a width of 2000.
test.each<
  [what: string, Drag[0], dx: number, dy: number, ratio: number | null, frameWidth: number, number[]]
>([
  ['the whole box moves', 'move', 0.1, -0.1, null, 1000, [0.35, 0.15, 0.5, 0.5]],
  ['and stops at the edges', 'move', 10, 10, null, 1000, [0.5, 0.5, 0.5, 0.5]],
  ['a corner leaves the opposite one where it is', 'se', 0.1, 0.1, null, 1000, [0.25, 0.25, 0.6, 0.6]],
  ['on each side', 'nw', -0.1, -0.1, null, 1000, [0.15, 0.15, 0.6, 0.6]],
  ['down to the smallest box', 'se', -0.49, -0.49, null, 1000, [0.25, 0.25, 0.05, 0.05]],
  ['up to the edges', 'se', 10, 10, null, 1000, [0.25, 0.25, 0.75, 0.75]],
  ['and never flips', 'se', -0.7, 0, null, 1000, [0.25, 0.25, 0.2, 0.5]],
  ['a ratio follows the longer way', 'se', 0.2, 0.01, 2, 1000, [0.25, 0.25, 0.7, 0.35]],
  ['fits the room', 'se', 0.01, 0.2, 2, 1000, [0.25, 0.25, 0.75, 0.375]],
  ['and counts in pixels', 'se', 0.2, 0.01, 1, 2000, [0.25, 0.25, 0.375, 0.75]],
])('%s', (_, mode, dx, dy, ratio, frameWidth, [x, y, width, height]) => {
  const next = computeNextCropRect(mode, start, dx, dy, ratio, frameWidth, 1000);
  expect(next.x).toBeCloseTo(x);
  expect(next.y).toBeCloseTo(y);
  expect(next.width).toBeCloseTo(width);
  expect(next.height).toBeCloseTo(height);
});

test('a box of a fixed ratio follows a hand that makes it smaller without a jump', () => {
  // On a frame of 1500 by 1000 this is a square of 1000 pixels.
  const square = { x: 1 / 6, y: 0, width: 2 / 3, height: 1 };
  // At 1.5 both ways are equally long in pixels, so the wobble of one percent below keeps changing
  // which of them leads.
  for (const slope of [0.5, 1, 1.5, 3]) {
    const widths = Array.from({ length: 60 }, (_, step) => {
      const dx = -step / 200;
      const dy = dx * slope * (step % 2 ? 1.01 : 0.99);
      return computeNextCropRect('se', square, dx, dy, 1, 1500, 1000).width;
    });
    const jumps = widths.slice(1).map((width, index) => Math.abs(width - widths[index]));
    // The hand moves 0.005 a step; the limit leaves room for the wobble but not for a leap.
    expect(Math.max(...jumps), `${slope}`).toBeLessThan(0.03);
  }
});

test('a turn past nine o’clock goes on', () => {
  // Plain subtraction would give -358; the short way across the seam is 2.
  expect(turnBetween(179, -179)).toBe(2);
  expect(turnBetween(-179, 179)).toBe(-2);
  expect(turnBetween(-90, -80)).toBe(10);
});
