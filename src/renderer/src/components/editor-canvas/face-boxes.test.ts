/*
 * Checks shownFaces against a crop that keeps the right half of a picture with three faces side by
 * side.
 */
import { expect, test } from 'vitest';
import { defaultGeometry } from '#shared/editor-types';
import { faceMesh } from '../../../../../tests/support/face-mesh';
import { shownFaces } from './face-boxes';

test('of the faces that a crop cuts away, none is marked, and of one at its edge the rest', () => {
  const picture = { width: 1200, height: 800 };
  const faces = [200, 600, 900].map((x) => faceMesh(picture, { x, y: 400, width: 100 }));
  const crop = { x: 0.5, y: 0, width: 0.5, height: 1 };
  const boxes = (geometry: object) =>
    shownFaces({ picture, geometry: { ...defaultGeometry(), ...geometry } }, faces);
  expect(boxes({}).map(({ index }) => index)).toEqual([0, 1, 2]);
  // The crop begins at pixel 600 of 1200: the face at 200 drops out and the one at 600 loses its
  // left half, while index still counts in the full list.
  const [cut, whole, ...others] = boxes({ crop });
  expect([cut.index, whole.index, others]).toEqual([1, 2, []]);
  expect(cut.box.x).toBe(0);
  expect(cut.box.width / whole.box.width).toBeCloseTo(0.5, 1);
});
