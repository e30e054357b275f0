/*
 * Checks the engine's light correction on plain grey frames, where a change in a pixel shows the
 * correction alone. One shared grid of small dark spots covers the middle half of the photo; the
 * tests apply it at several strengths, after an earlier tool, at a smaller size and on a turned
 * frame. Most results are read as ratios of linear light, so one stop less is 0.5.
 */
import { expect, test } from 'vitest';
import { correctLight, shrinkFrame } from '#pellux-native';
import type { LightCorrection } from '#shared/light-correction';
import { linearFromSrgb } from '#shared/srgb';

const SIZE = 240;
/** Spots of two cells in the middle half of the photo, which take away up to a stop. */
const CELLS = 60;
const correction: LightCorrection = {
  data: Int8Array.from({ length: CELLS * CELLS * 3 }, (_, i) => {
    const [column, row] = [Math.floor(i / 3) % CELLS, Math.floor(i / 3 / CELLS)];
    const inner = [column, row].every((place) => place > 2 && place < CELLS - 3);
    // The channels lose different amounts, 127, 87 and 47 parts of 127 of a stop, so mixed-up
    // channels would show.
    return inner && (column >> 1) % 2 && (row >> 1) % 2 ? -127 + 40 * (i % 3) : 0;
  }),
  range: 1,
  width: CELLS,
  height: CELLS,
  area: { left: 0.25, top: 0.25, right: 0.75, bottom: 0.75 },
};
const grey = (size: number) => new Float32Array(3 * size * size).fill(0.6);
const light = (frame: Float32Array, at: number) => linearFromSrgb(frame[at]) / linearFromSrgb(0.6);

test('a correction multiplies the light, as far as it is wanted, and nothing beyond its area', () => {
  const rgb = grey(SIZE);
  const whole = correctLight(rgb, SIZE, SIZE, [{ correction, strength: 1 }], { atOnce: true });
  const half = correctLight(rgb, SIZE, SIZE, [{ correction, strength: 0.5 }], { atOnce: true });
  // Pixel 74 lies 14 pixels into the area, at two pixels a cell, so it falls in cell 7. Cell 6
  // beside it belongs to the same spot, so blending between them still gives the full value.
  const at = 3 * (SIZE * 74 + 74);
  expect([0, 1, 2].map((channel) => light(whole, at + channel))).toEqual(
    [-127, -87, -47].map((stops) => expect.closeTo(2 ** (stops / 127), 4)),
  );
  expect(light(half, at)).toBeCloseTo(Math.SQRT1_2, 4);
  // The area starts at row 60, so the rows before it must keep their values.
  expect(whole.subarray(0, 3 * SIZE * 59)).toEqual(rgb.subarray(0, 3 * SIZE * 59));
  expect(rgb).toEqual(grey(SIZE));

  const nobody = { data: new Float32Array(1), width: 1, height: 1 };
  const masked = correctLight(rgb, SIZE, SIZE, [{ correction, strength: 1, mask: nobody }], { atOnce: true });
  expect(light(masked, at)).toBeCloseTo(1, 5);
  expect(correctLight(rgb, SIZE, SIZE, [], { atOnce: true })).toBe(rgb);
});

test.each([
  { what: 'what is gone already is not taken again', before: 1, wanted: 1, stops: 0 },
  { what: 'of what is left, each takes its share', before: 0.5, wanted: 0.5, stops: 0.25 },
  { what: 'a change the other way is no help', before: -1, wanted: 1, stops: 1 },
])('after an earlier tool: $what', ({ before, wanted, stops }) => {
  const earlier = [{ correction, strength: before }];
  const share = { correction, strength: wanted };
  const frame = correctLight(grey(SIZE), SIZE, SIZE, [share], { atOnce: true, earlier });
  expect(light(frame, 3 * (SIZE * 74 + 74))).toBeCloseTo(2 ** -stops, 4);
});

test('a small frame, and a turned one, look like the large one', async () => {
  const whole = await correctLight(grey(SIZE), SIZE, SIZE, [{ correction, strength: 1 }]);
  const small = await correctLight(grey(50), 50, 50, [{ correction, strength: 1 }]);
  const shrunk = shrinkFrame(whole, SIZE, SIZE, 50, 50);
  expect(Math.max(...small.map((value, i) => Math.abs(value - shrunk[i])))).toBeLessThan(0.02);

  // A quarter turn: photo pixel (x, y) lands in row x, column SIZE - 1 - y, so (76, 77) is looked
  // up in row 76, column 162.
  const photoToBuffer = { a: 0, b: SIZE, c: -SIZE, d: 0, e: SIZE, f: 0 };
  const turned = await correctLight(grey(SIZE), SIZE, SIZE, [{ correction, strength: 1 }], { photoToBuffer });
  for (const [x, y] of [
    [76, 77],
    [101, 130],
    [60, 60],
  ]) {
    const there = turned[3 * (SIZE * x + (SIZE - 1 - y))];
    expect(there).toBeCloseTo(whole[3 * (SIZE * y + x)], 4);
  }
});

test('what reaches the edge of the photo goes on to its last pixel', () => {
  const everywhere = { ...correction, data: new Int8Array(4).fill(-127), width: 2, height: 2 };
  const area = { left: 0, top: 0, right: 1, bottom: 1 };
  const share = { correction: { ...everywhere, area }, strength: 1 };
  const frame = correctLight(grey(8), 8, 8, [share], { atOnce: true });
  expect(Math.max(...frame) - Math.min(...frame)).toBeLessThan(1e-5);
});
