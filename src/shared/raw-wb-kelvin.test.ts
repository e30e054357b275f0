import { describe, expect, test } from 'vitest';
import type { RawSourceMeta } from './decode-types';
import {
  RAW_HIGHLIGHT_BLEND,
  RAW_HIGHLIGHT_REBUILD,
  formatRawTemperatureBadge,
  kelvinFromTemperatureSlider,
  paramsForRawWbPreview,
  paramsWithoutBakedRawWb,
  referenceWbToSlider,
  resolveRawHighlightMode,
} from './raw-wb-kelvin';

test.each([
  [5200, 0, 5200],
  [5200, 1, 13830],
  [5200, 3, 13830],
  [5200, -1, 3202],
  [5200, NaN, 5200],
  [6504, 1, 25000],
  [30000, 0, 25000],
  [1000, 0, 1667],
  [NaN, 0, 6504],
])('base %s K and slider %s: %s K', (base, slider, kelvin) => {
  expect(Math.abs(kelvinFromTemperatureSlider(base, slider) - kelvin)).toBeLessThan(1);
});

test.each([
  [0, '5200K'],
  [0.004, '5213K'],
  [0.4, '6930K · +40'],
  [-0.25, '4498K · -25'],
  [-0.125, '4824K · -12'],
])('badge of %s', (slider, badge) => {
  expect(formatRawTemperatureBadge(5200, slider)).toBe(badge);
});

describe('a white balance in the pixels', () => {
  const raw = { wbFromKelvin: true } as RawSourceMeta;
  const params = { temperature: 0.45, tint: -0.1, exposure: 0.2 };

  test('is not graded again, but for what a drag has added', () => {
    const settled = { temperature: 0, tint: 0, exposure: 0.2 };
    expect(paramsWithoutBakedRawWb(params, raw)).toEqual(settled);
    expect(paramsForRawWbPreview(params, raw, 'settle', 0.2, -0.25)).toEqual(settled);
    expect(paramsForRawWbPreview(params, raw, 'refine', 0.2, -0.25)).toEqual(settled);
    const dragged = paramsForRawWbPreview(params, raw, 'drag', 0.2, -0.25);
    expect([dragged.temperature, dragged.tint].map((value) => Math.round(value * 100))).toEqual([25, 15]);
    for (const pass of ['drag', 'settle'] as const) {
      expect(paramsForRawWbPreview(params, null, pass, 0.2, -0.25)).toBe(params);
    }
  });

  test('rebuilds clipped highlights', () => {
    expect([0, 1e-5].map((value) => resolveRawHighlightMode(value, 0))).toEqual(
      Array(2).fill(RAW_HIGHLIGHT_BLEND),
    );
    expect(resolveRawHighlightMode(-0.56, 0)).toBe(RAW_HIGHLIGHT_REBUILD);
    expect(resolveRawHighlightMode(0, -0.2)).toBe(RAW_HIGHLIGHT_REBUILD);
  });
});

test('a reference converter’s values end at its rail', () => {
  expect([0, 25, -50, 150, Infinity, NaN].map(referenceWbToSlider)).toEqual([0, 0.25, -0.5, 1, 1, 0]);
});
