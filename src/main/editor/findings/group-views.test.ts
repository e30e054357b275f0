/*
 * Checks when a group gets closer views, and that these cut through nobody's face.
 */
import { expect, test } from 'vitest';
import { viewsOfGroup } from './group-views';

const frame = { width: 1920, height: 1280 };
const face = (x: number, y: number, height: number) => ({
  left: x - height / 3,
  right: x + height / 3,
  top: y - height / 2,
  bottom: y + height / 2,
});
const row = (y: number, height: number) =>
  Array.from({ length: 10 }, (_, at) => face(0.1 * at + 0.05, y, height));

// A face of 0.3 is 384 pixels high; nine times that exceeds 0.85 of 1920, so there is no view. One
// of 0.05 is 64 high, and a single view of 576 holds it with its surroundings.
test.each([
  ['nobody', [], 0],
  ['a portrait', [face(0.5, 0.4, 0.3)], 0],
  ['a portrait before a crowd', [face(0.5, 0.4, 0.3), ...row(0.2, 0.04)], 0],
  ['somebody far away', [face(0.5, 0.4, 0.05)], 1],
])('%s', (_, faces, count) => {
  expect(viewsOfGroup(faces, frame)).toHaveLength(count);
});

test.each([0.03, 0.05, 0.08])('everybody in a group is seen whole in some view: faces of %f', (height) => {
  const faces = [...row(0.3, height), ...row(0.5, height)];
  const views = viewsOfGroup(faces, frame);
  expect(views.length).toBeLessThanOrEqual(10);
  for (const { left, right, top, bottom } of faces) {
    // One view must hold the whole face; two halves in neighbouring views don't count.
    const sees = views.some(
      ({ x, y, width, height }) =>
        x <= Math.max(0, left) && Math.min(1, right) <= x + width + 1e-9 && y <= top && bottom <= y + height,
    );
    expect(sees).toBe(true);
  }
});
