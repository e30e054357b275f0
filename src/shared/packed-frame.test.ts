/*
 * Packs and unpacks small frames and compares the result with the input, greys byte for byte and
 * flat colours within a tolerance.
 */
import { expect, test } from 'vitest';
import { packFrame, unpackFrame } from './packed-frame';

const through = (rgba: Uint8ClampedArray<ArrayBuffer>, width: number, height: number) =>
  unpackFrame(packFrame(rgba, width, height), width, height, new Uint8ClampedArray(rgba.length));

test('a packed frame comes back with its greys exact, its colours to three steps and its edges in place', () => {
  // 17 by 15 leaves over a column and a row, and 1 by 1 is nothing but a leftover.
  for (const [width, height] of [
    [16, 16],
    [17, 15],
    [1, 1],
  ] as const) {
    // Neighbouring pixels differ by one level, so a pixel out of place would show.
    const greys = Uint8ClampedArray.from({ length: width * height * 4 }, (_, index) =>
      index % 4 === 3 ? 255 : (index >> 2) % 256,
    );
    expect(through(greys, width, height)).toEqual(greys);
  }

  const steps = [0, 64, 128, 192, 255];
  for (const color of steps.flatMap((r) => steps.flatMap((g) => steps.map((b) => [r, g, b, 255])))) {
    const flat = Uint8ClampedArray.from({ length: 3 * 3 * 4 }, (_, index) => color[index % 4]);
    const off = through(flat, 3, 3).map((value, index) => Math.abs(value - flat[index]));
    expect(Math.max(...off), `${color}`).toBeLessThanOrEqual(3);
  }
});
