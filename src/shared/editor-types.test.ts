import { expect, test } from 'vitest';
import {
  centeredCropForAspect,
  clampStraightenDeg,
  isRawDecodeSource,
  isRawWbMode,
  rotatedDimensions,
  type Rotation,
} from './editor-types';

test.each<[number, number, Rotation, number, number, number]>([
  [400, 300, 180, 0, 400, 300],
  [400, 300, 270, 0, 300, 400],
  [400.5, 0.5, 90, 0, 0.5, 400.5],
  [400, 300, 90, 10, 365, 447],
  [400, 300, 0, -10, 447, 365],
  [600, 400, 0, 45, 708, 708],
  [0.1, 0.1, 0, 1, 1, 1],
])('%d × %d turned by %d and %d° is %d × %d', (width, height, rotation, deg, turnedWidth, turnedHeight) => {
  expect(rotatedDimensions(width, height, rotation, deg)).toEqual({
    width: turnedWidth,
    height: turnedHeight,
  });
});

test.each([
  [1, { x: 0.125, y: 0, width: 0.75, height: 1 }],
  [16 / 9, { x: 0, y: 0.125, width: 1, height: 0.75 }],
  [4 / 3, { x: 0, y: 0, width: 1, height: 1 }],
])('the largest centred crop of ratio %f in 400 × 300', (ratio, crop) => {
  expect(centeredCropForAspect(400, 300, ratio)).toEqual(crop);
});

test('straightening ends at 45° either way', () => {
  expect([60, -90, 12.5].map(clampStraightenDeg)).toEqual([45, -45, 12.5]);
});

test('RAW choices are members of their sets alone', () => {
  expect(['auto', 'AUTO', null, ['auto']].map(isRawWbMode)).toEqual([true, false, false, false]);
  expect(['libraw', 'toString', undefined].map(isRawDecodeSource)).toEqual([true, false, false]);
});
