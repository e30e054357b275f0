import { expect, test } from 'vitest';
import { quantizeSrgbF32ToRgba8 } from './quantize-srgb-rgba';

test('rounds the stored 32-bit values, halves to even, and clamps what lies outside', () => {
  const samples: [number, number][] = [
    [0, 0],
    [0.5, 128],
    [1.2, 255],
    [-0.1, 0],
    [NaN, 0],
    [0.499, 127],
    [0.003, 1],
    [0.997, 254],
    [0.25, 64],
    [0.1, 26],
    [0.7, 178],
    [0.9, 229],
  ];
  const rgb = new Float32Array(samples.map(([value]) => value));
  const rgba = quantizeSrgbF32ToRgba8(rgb, 4, 1);
  expect([...rgba].filter((_, index) => index % 4 !== 3)).toEqual(samples.map(([, byte]) => byte));
  expect([...rgba].filter((_, index) => index % 4 === 3)).toEqual([255, 255, 255, 255]);
});
