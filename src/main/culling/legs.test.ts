import { expect, test } from 'vitest';
import { cutsLegs } from './legs';

/** Heights of the joints of one leg, as of somebody who stands there; the model sees most of them well. */
const body = (hip: number, knee: number, ankle: number, seen: [knee: number, ankle: number] = [1, 1]) => {
  const joints = new Array<number>(99).fill(0);
  const put = (joint: number, y: number, visibility = 1) => joints.splice(3 * joint, 3, 0.5, y, visibility);
  put(0, 0.12);
  put(24, hip);
  put(26, knee, seen[0]);
  put(28, ankle, seen[1]);
  return joints;
};
const face = { box: { left: 0.45, right: 0.55, top: 0.07, bottom: 0.17, score: 1 } };

test.each<[string, number[], cut: boolean]>([
  ['in front of the feet, on the ground', body(0.48, 0.69, 0.9), false],
  ['through the feet', body(0.53, 0.75, 0.97), true],
  ['through the shins', body(0.58, 0.84, 1.1), false],
  ['at the knees', body(0.7, 0.97, 1.2, [0.9, 0.3]), true],
  ['through the thighs', body(0.78, 1.08, 1.35, [0.8, 0.4]), false],
  ['where the knees are only guessed', body(0.7, 0.98, 1.2, [0.4, 0]), false],
])('a photo ends %s', (_, joints, cut) => {
  expect(cutsLegs([joints], [face])).toBe(cut);
  // A body without a face is a tree, or a coat.
  expect(cutsLegs([joints], [])).toBe(false);
});
