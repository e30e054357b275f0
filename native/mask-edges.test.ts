/*
 * Checks that refining a mask moves its border onto the edge in the picture, with a made-up
 * picture that changes only from column to column.
 */
import { expect, test } from 'vitest';
import { refineMask } from '#pellux-native';

test('in a mask of what is likely, the certain parts lead the rest to the edge in the picture', async () => {
  const [width, height] = [160, 40];
  const inRow = (of: (x: number) => number, count: number) =>
    Float32Array.from({ length: count * width * height }, (_, i) => of(Math.floor(i / count) % width));
  const rgb = inRow((x) => (x < 70 ? 0.2 : 0.8), 3);
  const mask = { data: inRow((x) => (x < 50 ? 0 : x < 110 ? 0.5 : 1), 1), width, height };
  const { data } = await refineMask(rgb, width, height, mask, 30);
  const shareAt = (x: number) => data[20 * width + x];
  // These four columns all start at 0.5; the picture's edge at column 70 is what parts them.
  expect(Math.max(shareAt(55), shareAt(66))).toBeLessThan(0.2);
  expect(Math.min(shareAt(74), shareAt(100))).toBeGreaterThan(0.7);
});
