import { expect, test } from 'vitest';
import { planCullingMarks, previewCullingMarks, ratingForAiPick } from './culling-marks';
import type { CullingBucketId } from './culling-types';
import type { PhotoMarks } from './library-types';

test.each([
  [
    [0.9, 0.7, 0.5, 0.3, 0.1],
    [5, 4, 3, 2, 1],
  ],
  [
    [0.95, 0.55, 0.15],
    [5, 3, 1],
  ],
  [
    [0, 0.375, 1],
    [1, 3, 5],
  ],
  [
    [0.5, 0.5, 0.5],
    [5, 5, 5],
  ],
  [[0.2], [5]],
])('picks scored %j get %j stars', (scores, stars) => {
  expect(scores.map((score) => ratingForAiPick(score, scores))).toEqual(stars);
});

test('the plan holds what would change, and spares photos marked by hand if asked to', () => {
  const decide = (photoId: string, ...buckets: CullingBucketId[]) => ({ photoId, buckets, score: 0.5 });
  const decisions = [
    decide('pick', 'aiPick', 'blurry'),
    decide('reject', 'duplicate', 'closedEyes'),
    decide('zero', 'duplicate'),
    decide('other', 'faceBlurry'),
    decide('same', 'blurry'),
    decide('marked', 'closedEyes'),
  ];
  const marks: Record<string, PhotoMarks> = {
    zero: { rating: 2, flag: 'none', colorLabel: 'yellow' },
    same: { rating: 0, flag: 'reject', colorLabel: 'none' },
    marked: { rating: 3, flag: 'pick', colorLabel: 'none' },
  };
  const plan = (keepManualMarks: boolean) =>
    planCullingMarks(decisions, marks, { keepManualMarks }).map(
      ({ photoId, rating, flag, colorLabel, kind }) => `${photoId}: ${rating} ${flag} ${colorLabel} ${kind}`,
    );
  expect(plan(false)).toEqual([
    'pick: 5 pick none pick',
    'reject: 0 reject none reject',
    'zero: 0 none none zero',
    'marked: 0 reject none reject',
  ]);
  expect(plan(true)).toEqual(['pick: 5 pick none pick', 'reject: 0 reject none reject']);
  expect(previewCullingMarks(decisions, marks, { keepManualMarks: true })).toEqual({
    wouldPick: 1,
    wouldReject: 1,
    wouldZeroStar: 0,
    skippedManual: 3,
    wouldChange: 2,
  });
});
