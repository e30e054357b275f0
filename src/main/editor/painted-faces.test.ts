/*
 * Checks which faces `paintedFacesOf` picks out, with and without a real one among them.
 */
import { expect, test } from 'vitest';
import { paintedFacesOf } from './painted-faces';

const box = (left: number, right: number) => ({ left, right, top: 0.2, bottom: 0.4, score: 0.9 });

test('a face is painted if it lies in no person while another one does', () => {
  // Somebody stands in the left half.
  const person = { data: new Float32Array([1, 1, 0, 0]), width: 4, height: 1 };
  const [real, onWall, onPoster] = [box(0.1, 0.3), box(0.7, 0.9), box(0.55, 0.65)];
  expect(paintedFacesOf([real, onWall, onPoster], person)).toEqual([onWall, onPoster]);
  // Neither face lies in a person, so there is nothing to compare with and none is reported.
  expect(paintedFacesOf([onWall, onPoster], person)).toEqual([]);
});
