/*
 * Compares a mirrored mesh with one built looking the other way, point by point. Flipping x alone
 * would not do: the left eye's points would land on the right eye.
 */
import { expect, test } from 'vitest';
import { faceMesh } from '../../../../tests/support/face-mesh';
import { mirrorMesh } from './mirrored-mesh';

test('each point of a mirrored face lands where the same point of a face that looks the other way lies', () => {
  const photo = { width: 1000, height: 1000 };
  const looking = (turn: number) => faceMesh(photo, { x: 500, y: 500, width: 1000, turn }).landmarks;
  const [mirrored, expected] = [mirrorMesh(looking(0.5)), looking(-0.5)];
  const away = expected.map((value, at) => Math.abs(value - mirrored[at]));
  expect(Math.max(...away)).toBeLessThan(0.05);
});
