import { expect, test } from 'vitest';
import {
  clampGridJacobian,
  countNonPositiveJacobianOnGrid,
  getLastReshapeQualityReport,
  guardLandmarkDisplacements,
  LIQUIFY_MIN_JACOBIAN_DET,
  measureBackwardMapJacobian,
  repairJacobianFoldsLocally,
} from './quality-guard';

const ring = [0, 1, 2, 3, 4, 5, 6, 7];
const lx = Float32Array.from(ring, (i) => 40 + 20 * Math.cos((Math.PI * i) / 4));
const ly = Float32Array.from(ring, (i) => 40 + 20 * Math.sin((Math.PI * i) / 4));
const BUDGET = 0.36 * 40;

test.each<[string, (i: number) => number, string[]]>([
  ['one moved much too far', (i) => (i === 3 ? -2 * BUDGET : 2), ['MAX_DISPLACEMENT']],
  ['a face turned over', (i) => 80 - 2 * lx[i], ['MAX_DISPLACEMENT', 'CONTROL_TRIANGLE_FOLD']],
  ['a light touch', () => 2, []],
])('with %s, only landmarks beyond the budget are taken back', (_, way, reasons) => {
  const wanted = Float32Array.from(ring, way);
  const [dx, dy] = [wanted.slice(), new Float32Array(8)];
  const report = guardLandmarkDisplacements({ lx, ly, dx, dy, faceWidthPx: 40, contour: ring });
  dx.forEach((value, i) => {
    if (Math.abs(wanted[i]) <= BUDGET) expect(value).toBe(wanted[i]);
    else expect(Math.abs(value)).toBeCloseTo(BUDGET, 4);
  });
  expect(report.reasons).toEqual(reasons);
  expect(report.appliedScale).toBeCloseTo(Math.min(1, BUDGET / Math.max(...wanted.map(Math.abs))), 5);
  expect(getLastReshapeQualityReport()).toBe(report);
});

/** Eight by eight vertices, each showing its own place but for those that are moved. */
function grid(from: (x: number, y: number) => number) {
  const all = Array.from({ length: 64 }, (_, i) => [i % 8, Math.floor(i / 8)]);
  return [Float64Array.from(all, ([x, y]) => from(x, y)), Float64Array.from(all, ([, y]) => y)] as const;
}

test.each<[string, (x: number, y: number) => number, boolean]>([
  ['two vertices have changed places', (x, y) => (y === 3 && (x === 3 || x === 4) ? 7 - x : x), true],
  ['one cell is all but gone', (x, y) => (y === 3 && x === 4 ? 3.02 : x), true],
  ['everything is turned over', (x) => 7 - x, false],
])('where %s, the grid is opened up again, near that place if that is enough', (_, from, isLocal) => {
  const [gsx, gsy] = grid(from);
  expect(measureBackwardMapJacobian(gsx, gsy, 8).foldCellCount).toBeGreaterThan(0);
  const repaired = gsx.slice();
  const { remainingBad } = repairJacobianFoldsLocally(repaired, gsy.slice(), 8, 0, 0, 7, 7);
  if (isLocal) expect([remainingBad, repaired[0], repaired[63]]).toEqual([0, 0, 7]);

  const { stats, appliedScale } = clampGridJacobian(gsx, gsy, 8, 0, 0, 7, 7);
  expect(measureBackwardMapJacobian(gsx, gsy, 8)).toEqual(stats);
  expect(stats.minDet).toBeGreaterThanOrEqual(LIQUIFY_MIN_JACOBIAN_DET);
  expect(countNonPositiveJacobianOnGrid(gsx, gsy, 8)).toBe(0);
  if (isLocal) expect(appliedScale).toBe(1);
  expect(appliedScale).toBeGreaterThan(0);
});
