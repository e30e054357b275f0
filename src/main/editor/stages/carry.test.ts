import { expect, test } from 'vitest';
import { AS_FOUND, carryFurther, type Warp } from './carry';

/** A bump a quarter wide, 0.04 to the right and 0.03 down in its middle. */
const push: Warp = ({ x, y }) => {
  const share = Math.max(0, 1 - ((x - 0.5) ** 2 + (y - 0.5) ** 2) / 0.0625) ** 2;
  return { x: x - 0.04 * share, y: y - 0.03 * share };
};
/** All that lies in the lower half, twice as far from the middle. */
const stretch: Warp = ({ x, y }) => ({ x, y: y < 0.5 ? y : 0.5 + (y - 0.5) / 2 });

test('points and planes go through every warp so far, one after the other', () => {
  const carry = carryFurther(carryFurther(AS_FOUND, push), stretch);
  const found = Float32Array.of(0.5, 0.55, 0.9, 0.1, 0.1, 0.2);
  const moved = carry.points(found, 3);
  for (const at of [0, 3]) {
    const now = { x: moved[at], y: moved[at + 1] };
    const before = push(stretch(now));
    expect(before.x).toBeCloseTo(found[at], 5);
    expect(before.y).toBeCloseTo(found[at + 1], 5);
  }
  expect([...moved.subarray(2)]).toEqual([...found.subarray(2)]);
  expect(moved[1]).toBeGreaterThan(0.6);

  // A plane that tells each cell's own height.
  const size = 64;
  const plane = {
    data: Float32Array.from({ length: size * size }, (_, i) => (Math.floor(i / size) + 0.5) / size),
    width: size,
    height: size,
  };
  const carried = carry.plane(plane);
  const cell = { x: 32.5 / size, y: 40.5 / size };
  expect(carried.data[40 * size + 32]).toBeCloseTo(push(stretch(cell)).y, 3);
  expect(carry.plane({ ...plane }).data).toBe(carried.data);
  expect(AS_FOUND.plane(plane)).toBe(plane);
  // Each frame of a colour slider asks anew, while nothing has moved.
  expect(carryFurther(carryFurther(AS_FOUND, push), stretch)).toBe(carry);

  // The same as a correction of the lower right quarter.
  const area = { left: 0.5, top: 0.5, right: 1, bottom: 1 };
  const data = Int8Array.from({ length: size * size }, (_, i) => 2 * Math.floor(i / size) - 64);
  const correction = carry.correction({ data, width: size, height: size, area, range: 1 });
  const shown = push(stretch({ x: 0.5 + 1.5 / size / 2, y: 0.5 + 40.5 / size / 2 }));
  const told = 2 * (size * 2 * (shown.y - 0.5) - 0.5) - 64;
  expect(Math.abs(correction.data[40 * size + 1] - told)).toBeLessThan(1.5);
});
