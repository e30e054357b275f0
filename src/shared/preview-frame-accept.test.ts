/*
 * Checks when an arriving preview frame may be shown, which kind of settle render a set of edits
 * calls for, how brightness is measured and when a lacking unedited preview counts as a failure.
 * The functions under test get plain values and share no state here. The frame cases are a table
 * of changes, each laid over one input that is accepted as it stands.
 */
import { expect, test } from 'vitest';
import { originalPreviewMissIsFailure } from './original-preview-policy';
import { shouldPresentPreviewFrame, type PreviewFrameAcceptInput } from './preview-frame-accept';
import { lumaJumpRatio, meanRec709Luma } from './preview-luma';
import { previewSettleKind } from './preview-settle-kind';

test.each<[string, Partial<PreviewFrameAcceptInput>, boolean]>([
  ['that matches', {}, true],
  ['that echoes nothing', { frameRequestId: undefined, frameParamsRevision: undefined }, true],
  ['of an earlier render', { currentSeq: 4 }, false],
  ['of another photo', { currentPhotoId: 'b' }, false],
  ['after a newer request', { latestRequestId: 'r4' }, false],
  ['of another request', { frameRequestId: 'r2' }, false],
  ['of an older edit', { currentParamsRevision: '8' }, false],
  ['that refines while dragging', { framePass: 'refine', currentPass: 'drag' }, false],
  ['that refines as asked', { framePass: 'refine', currentPass: 'refine' }, true],
  ['that settles while dragging', { framePass: 'settle', currentPass: 'drag' }, true],
])('a frame %s', (_name, change, shown) => {
  // Accepted without any change, so a refused row is refused because of the fields it replaces.
  const matching: PreviewFrameAcceptInput = {
    startedSeq: 3,
    currentSeq: 3,
    requestedPhotoId: 'a',
    currentPhotoId: 'a',
    requestId: 'r3',
    latestRequestId: 'r3',
    frameRequestId: 'r3',
    framePass: 'settle',
    currentPass: 'settle',
    frameParamsRevision: '7',
    currentParamsRevision: '7',
  };
  // An explicit undefined in a row overwrites the echoed id and revision; the function then falls
  // back to the request id and the current revision, so such a frame passes.
  expect(shouldPresentPreviewFrame({ ...matching, ...change })).toBe(shown);
});

test('portrait, sky and local work make a settle render a full one', () => {
  const kind = (params: Parameters<typeof previewSettleKind>[0], bodySlimActive = false) =>
    previewSettleKind(params, { faceReshapeActive: false, bodySlimActive });
  // A sky preset does not count by itself: at strength 0.001 the kind stays basic, at 0.8 it is
  // full.
  expect([
    kind(null),
    kind({ exposure: 0.4, localAdjustments: [], bgReplaceColor: '' }),
    kind({ skyReplacePreset: 'blue', skyReplaceStrength: 0.001 }),
  ]).toEqual(['basic', 'basic', 'basic']);
  expect([
    kind({}, true),
    kind({ skyReplacePreset: 'blue', skyReplaceStrength: 0.8 }),
    kind({ skinRosyStrength: 0.1 }),
    kind({ bgReplaceColor: '#ffffff' }),
  ]).toEqual(['full', 'full', 'full', 'full']);
});

test('luma is the mean over whole pixels, a jump is relative', () => {
  // Nine bytes hold two whole RGBA pixels, one white and one black, and the ninth is left out: (1
  // + 0) / 2 = 0.5.
  expect(meanRec709Luma(Uint8Array.of(255, 255, 255, 0, 0, 0, 0, 255, 255))).toBeCloseTo(0.5);
  expect(meanRec709Luma(Uint8Array.of(1, 2))).toBe(0);
  // 0.6 / 0.9 is 2/3; two black pictures give 0 because the divisor never falls below 1e-6.
  expect([lumaJumpRatio(0.3, 0.9), lumaJumpRatio(0, 0)]).toEqual([expect.closeTo(2 / 3), 0]);
});

test('an unedited preview that is still to come is no failure', () => {
  // A first state of 'loading' excuses the miss only until the second one is 'error'.
  expect([
    originalPreviewMissIsFailure('loading', 'idle'),
    originalPreviewMissIsFailure('rendering', 'loading'),
    originalPreviewMissIsFailure('loading', 'ready'),
    originalPreviewMissIsFailure('ready', 'ready'),
    originalPreviewMissIsFailure('loading', 'error'),
  ]).toEqual([false, false, false, true, true]);
});
