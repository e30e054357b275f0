import { expect, test } from 'vitest';
import { coalescePreviewUpgradeTarget, nextPreviewDecodeEdge } from './preview-refine-schedule';

const settle = { edge: 1920, kind: 'settle' } as const;
const refine = { edge: 2560, kind: 'refine' } as const;

test.each([
  ['a refine where one is planned', 1031, 2560, null, refine],
  ['a settled frame under a lowered cap', 1031, 2560, 1920, settle],
  ['nothing when the cap is reached', 1920, 2560, 1920, null],
  ['a settled frame after the window grew', 1031, null, null, settle],
])('the next decode is %s', (_name, currentLongEdge, refineEdge, runtimeCap, target) => {
  const input = { settle: 1920, refine: refineEdge, currentLongEdge, runtimeCap };
  expect(nextPreviewDecodeEdge(input)).toEqual(target);
});

test('the larger of two upgrades wins, whichever came first', () => {
  const refineToSettleEdge = { edge: 1920, kind: 'refine' } as const;
  expect(coalescePreviewUpgradeTarget(settle, refine)).toEqual(refine);
  expect(coalescePreviewUpgradeTarget(refine, settle)).toEqual(refine);
  expect(coalescePreviewUpgradeTarget(settle, refineToSettleEdge)).toEqual(refineToSettleEdge);
  expect(coalescePreviewUpgradeTarget(refineToSettleEdge, settle)).toEqual(refineToSettleEdge);
  expect(coalescePreviewUpgradeTarget(null, settle)).toEqual(settle);
  expect(coalescePreviewUpgradeTarget(settle, null)).toEqual(settle);
});
