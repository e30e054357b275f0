import { expect, test } from 'vitest';
import { lightOn } from './face-light';

test('light is good that leaves no half of a face in the dark, and burns no skin', () => {
  const light = (left: number, right: number, burnt = 0) => {
    const tiles = Float32Array.from({ length: 5 * 40 * 40 }, (_, i) =>
      i % 5 === 0 ? (Math.floor(i / 5) % 40 < 20 ? left : right) : i % 5 === 1 ? burnt : 0,
    );
    const face = { left: 0.4, right: 0.6, top: 0.3, bottom: 0.5 };
    return lightOn({ tiles, width: 640, height: 640 }, face);
  };
  expect(light(0.6, 0.6)).toBe(1);
  expect(light(0.7, 0.5)).toBe(1);
  expect(light(0.7, 0.25)).toBeLessThan(0.8);
  expect(light(0.7, 0.1)).toBeLessThan(light(0.7, 0.25));
  expect(light(0.7, 0.7, 0.05)).toBeLessThan(0.6);
});
