import { expect, test } from 'vitest';
import { computeClothingMatteFallback } from './clothing-matting-engine';

test('without a model for garments, all of a person but the skin is clothing', () => {
  const cells = 64 * 48;
  const person = new Float32Array(cells).fill(1);
  const skin = new Float32Array([1, 0, 0]);
  const { clothing, upper, lower, source } = computeClothingMatteFallback(person, 64, 48, skin, 1, 3);
  const at = (plane: Float32Array, row: number) => Math.round(plane[64 * row]);
  expect([at(clothing, 0), at(clothing, 47)]).toEqual([0, 1]);
  expect([at(upper, 24), at(lower, 24), at(upper, 40), at(lower, 40)]).toEqual([1, 0, 0, 1]);
  expect(source).toBe('person-skin-fallback');
});
