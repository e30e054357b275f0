import { expect, test } from 'vitest';
import { faceMesh } from '../../../../tests/support/face-mesh';
import { buildEarFollowHandles, buildNeckFollowHandles, EAR_ROOT_L, EAR_ROOT_R } from './ear-neck-follow';
import type { FollowHandles } from './contour-resample';
import { landmarksIn } from './face-local-frame';

const PHOTO = { width: 200, height: 200 };
const [lx, ly] = landmarksIn(PHOTO, faceMesh(PHOTO, { x: 100, y: 80, width: 80 }));
const inward = lx.map((x) => 0.1 * (100 - x));
const down = ly.map(() => 1);

const ways = ({ cqX, cqY, cpX, cpY, count }: FollowHandles) =>
  Array.from({ length: count }, (_, i) => ({
    x: cqX[i],
    y: cqY[i],
    dx: cpX[i] - cqX[i],
    dy: cpY[i] - cqY[i],
  }));

test('each ear goes along with its own root, the less the farther out', () => {
  for (const root of [EAR_ROOT_L, EAR_ROOT_R]) {
    const dx = inward.map((way, i) => (i === root ? way : 0));
    const handles = ways(buildEarFollowHandles(lx, ly, dx, dx, 80, 100, 80)!);
    const shares = handles.map((handle) => handle.dx / dx[root]);
    expect(handles.every(({ x }) => x < 100 === lx[root] < 100)).toBe(true);
    expect(Math.max(...shares)).toBeCloseTo(1, 3);
    expect(Math.min(...shares)).toBeCloseTo(0.65, 3);
  }
  expect(buildEarFollowHandles(lx, ly, new Float32Array(478), new Float32Array(478), 80, 100, 80)).toBeNull();
});

test.each([
  ['goes along, ever less', 1, false],
  ['is held where a collar covers it', 0.6, true],
])('the neck %s', (_, skinEnds, isHeld) => {
  const plane = (to: number) => ({
    data: Float32Array.from({ length: 400 }, (_value, i) => Number(i < 400 * to)),
    width: 20,
    height: 20,
  });
  const masks = { skinMask: plane(skinEnds), personMask: plane(1), imageWidth: 200, imageHeight: 200 };
  const handles = ways(buildNeckFollowHandles(lx, ly, inward, down, 80, 90, masks)!);
  const below = handles.filter(({ y }) => y > 200 * skinEnds + 10);
  expect(handles.some(({ dx, dy }) => dx === 0 && dy === 0)).toBe(isHeld);
  expect(below.every(({ dy }) => dy === 0)).toBe(true);
  expect(Math.max(...handles.map(({ dy }) => dy))).toBeCloseTo(1, 3);
});
