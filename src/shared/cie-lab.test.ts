/*
 * Checks the Lab conversion to within 0.01 per coordinate, and the colour difference to four
 * decimals against known pairs.
 */
import { expect, test } from 'vitest';
import { deltaE00, rgbToLab, type Lab } from './cie-lab';

test.each([
  [
    [255, 255, 255],
    [100, 0, 0],
  ],
  [
    [0, 0, 0],
    [0, 0, 0],
  ],
  [
    [128, 128, 128],
    [53.585, 0, 0],
  ],
  [
    [255, 0, 0],
    [53.241, 80.093, 67.203],
  ],
  [
    [0, 0, 255],
    [32.297, 79.188, -107.86],
  ],
] as const)('sRGB %j is Lab %j', ([r, g, b], lab) => {
  const found = rgbToLab(r, g, b);
  [found.L, found.a, found.b].forEach((value, i) => expect(Math.abs(value - lab[i])).toBeLessThan(0.01));
});

// Published pairs: hues that wrap, greys, near-blacks.
test.each([
  [[50, 2.6772, -79.7751], [50, 0, -82.7485], 2.0425],
  [[50, 2.49, -0.001], [50, -2.49, 0.0009], 7.1792],
  [[50, 2.49, -0.001], [50, -2.49, 0.0011], 7.2195],
  [[50, 0, 0], [50, -1, 2], 2.3669],
  [[50, 2.5, 0], [58, 24, 15], 19.4535],
  [[90.8027, -2.0831, 1.441], [91.1528, -1.6435, 0.0447], 1.4441],
  [[2.0776, 0.0795, -1.135], [0.9033, -0.0636, -0.5514], 0.9082],
] as const)('%j and %j are %f apart', (one, two, difference) => {
  const lab = ([L, a, b]: readonly [number, number, number]): Lab => ({ L, a, b });
  // The pairs that differ only in 0.0009 and 0.0011 have hues just under and just over 180 degrees
  // apart. The mean hue flips to the other side there, hence 7.1792 and 7.2195.
  expect(deltaE00(lab(one), lab(two))).toBeCloseTo(difference, 4);
  // Swapping the colours only flips the signs of the differences, so the result must stay.
  expect(deltaE00(lab(two), lab(one))).toBeCloseTo(difference, 4);
  expect(deltaE00(lab(one), lab(one))).toBe(0);
});
