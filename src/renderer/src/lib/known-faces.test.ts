/*
 * Checks how faces keep their numbers between two looks at a photo, with made-up meshes 600 pixels
 * up or down no matter, and when a doubtful one is replaced or dropped.
 */
import { expect, test } from 'vitest';
import { faceMesh } from '../../../../tests/support/face-mesh';
import { isDoubtful, keepFaceNumbers, noteSeen } from './known-faces';

const PHOTO = { width: 1000, height: 600 };
const face = (x: number, tilt = 0, width = 100) => faceMesh(PHOTO, { x, y: 300, width, tilt });
const [a, b, c, d] = [100, 300, 500, 700].map((x) => face(x));

test('a face keeps its number, found again or not', () => {
  const again = face(505);
  // The face at 505 is within half a width of the one at 500 and takes its number 2; b is kept
  // though not found, and d is new.
  expect(keepFaceNumbers([d, again, a], [a, b, c], PHOTO, 0).faces).toEqual([a, b, again, d]);
  expect(keepFaceNumbers([d], [a], PHOTO, 0)).toEqual({ faces: [d], gone: [], misread: [0] });
  expect(keepFaceNumbers([], [a], PHOTO, 0).faces).toEqual([a]);
});

test('what was found lying gives way to the face in its place, or goes, unless something hangs on it', () => {
  const [lying, inTree, held] = [100, 500, 900].map((x) => face(x, -Math.PI / 2, 50));
  const known = [lying, inTree, held, b];
  // The three lying faces are doubtful: 0 is replaced by a, 1 has no successor and goes, 2 stays
  // because it is held.
  expect(keepFaceNumbers([b, a], known, PHOTO, 0, (index) => index === 2)).toEqual({
    faces: [a, held, b],
    gone: [1],
    misread: [0],
  });
});

test('who was seen upright stays, also while the photo lies on its side for a moment', () => {
  const misread = face(100, 0, 50);
  noteSeen([a], 0);
  noteSeen([misread], 90);
  // The small mesh stands upright but was seen at turn 90, so it becomes doubtful only once the
  // turn is no longer 90.
  expect([isDoubtful(a, PHOTO, 90), isDoubtful(misread, PHOTO, 90), isDoubtful(misread, PHOTO, 0)]).toEqual([
    false,
    false,
    true,
  ]);
  expect(keepFaceNumbers([misread], [a], PHOTO, 90).faces).toEqual([a]);
});
