/*
 * Checks which hue bands count as adjusted.
 */
import { expect, test } from 'vitest';
import { hslBandHasManualDelta } from './hsl-band-edit';

test('a band counts as adjusted by its own values, down to rounding errors', () => {
  // Band 0 passes with 2e-6, band 2 fails at exactly 1e-6, and indexes -1 and 8 read as 0.
  const orange = { hslBandSaturation: [0, 0.2, 0, 0, 0, 0, 0, 0], hslBandHue: [2e-6, 0, -1e-6] };
  expect([-1, 0, 1, 2, 8].map((index) => hslBandHasManualDelta(orange, index))).toEqual([
    false,
    true,
    true,
    false,
    false,
  ]);
  expect(hslBandHasManualDelta(null, 0)).toBe(false);
});
