import { expect, test } from 'vitest';
import {
  brightAvoidMaskFingerprint,
  compositeBrightAvoid,
  hasBandSpeckleMove,
  hasPositiveBandSatPop,
  zeroBandPopParams,
} from './bright-avoid';

const greys = (...values: number[]) => Float32Array.from(values.flatMap((value) => [value, value, value]));
const popped = Float32Array.of(0.4, 0.1, 0.1, 0.4, 0.1, 0.1);

test('bright pixels go without the bands, as bright as they were before the grade', () => {
  const [left, right] = [popped.slice(0, 3), greys(0.98)];
  const reference = greys(0.2, 0.95);
  const clean = greys(0.92, 0.98);
  expect(compositeBrightAvoid(popped, clean, 2, 1, reference)).toEqual(Float32Array.of(...left, ...right));
  expect(compositeBrightAvoid(popped, greys(0.5, 0.98), 2, 1)).toEqual(Float32Array.of(...left, ...right));

  const fingerprint = brightAvoidMaskFingerprint(reference, 2, 1);
  expect(brightAvoidMaskFingerprint(reference, 2, 1)).toBe(fingerprint);
  expect(brightAvoidMaskFingerprint(greys(0.92, 0.99), 2, 1)).not.toBe(fingerprint);
});

test('only what can speckle counts, and only that is taken away', () => {
  expect(
    [
      [0, 0.4],
      [0, -0.4],
    ].map((hslBandSaturation) => hasPositiveBandSatPop({ hslBandSaturation })),
  ).toEqual([true, false]);
  expect([-0.4, 0.3].map((value) => hasBandSpeckleMove({ hslBandLightness: [0, value] }))).toEqual([
    true,
    false,
  ]);
  expect(zeroBandPopParams({ exposure: 0.1, hslBandSaturation: [1], hslBandLightness: [1] })).toEqual({
    ...{ exposure: 0.1, hslBandSaturation: Array(8).fill(0), hslBandLightness: Array(8).fill(0) },
  });
});
