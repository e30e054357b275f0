/*
 * Checks the snapping, clamping and double-click reset of sliders, on ranges with and without
 * zero.
 */
import { expect, test } from 'vitest';
import { clampAndSnapSliderValue, clampSliderValue, resolveSliderZeroReset } from './slider-zero';

test('a drag lands on zero from near by, a typed value never', () => {
  const snap = (raw: number, min = -1, max = 1, step = 0.01) => clampAndSnapSliderValue(raw, min, max, step);
  // The threshold is the larger of 0.01 * 2 and 2 * 0.01, so 0.02: 0.019 snaps and 0.03 stays.
  expect([0.019, -0.019, 0.03, -0.03, 8, -8, NaN].map((raw) => snap(raw))).toEqual([
    0, 0, 0.03, -0.03, 1, -1, 0,
  ]);
  expect([0.015, 0.03].map((raw) => snap(raw, 0, 1))).toEqual([0, 0.03]);
  // Here the range decides: 0.01 * 90 = 0.9, and the threshold itself still snaps.
  expect([0.9, 1].map((raw) => snap(raw, -45, 45, 0.1))).toEqual([0, 1]);
  expect(snap(0.01, 0.01, 0.2, 0.005)).toBe(0.01);
  expect(clampSliderValue(0.01, -1, 1)).toBe(0.01);
  expect(clampSliderValue(3, 1, -1)).toBe(1);
  expect([
    resolveSliderZeroReset(-1, 1),
    resolveSliderZeroReset(0, 1),
    resolveSliderZeroReset(0.01, 0.2),
  ]).toEqual([0, 0, null]);
});
