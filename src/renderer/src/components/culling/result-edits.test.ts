/*
 * Prefers one photo of a burst of four and checks that groups, buckets, ranks and reasons agree
 * afterwards.
 */
import { expect, test } from 'vitest';
import type { CullingDecision, CullingResult } from '#shared/culling-types';
import { preferInGroup, rebuildBuckets } from './result-edits';

test('the photo that the photographer prefers becomes the only pick of its burst', () => {
  // At first a and b are picks, c is a duplicate with closed eyes, d has no bucket, and x lies
  // outside the burst.
  const decisions: CullingDecision[] = [...'abcdx'].map((photoId, index) => ({
    photoId,
    buckets: photoId === 'c' ? ['closedEyes', 'duplicate'] : index < 2 ? ['aiPick'] : [],
    score: 50,
    groupRank: photoId === 'x' ? null : index + 1,
    reasons:
      photoId === 'c'
        ? [
            { code: 'duplicate', label: '重复' },
            { code: 'closedEyes', label: '闭眼' },
          ]
        : [],
    metrics: { blur: 60 },
  }));
  const ids = [...'abcd'];
  const group = { groupId: 'g', photoIds: ids, representativeId: 'a', rankedPhotoIds: ids };
  const before: CullingResult = {
    state: 'completed',
    decisions,
    groups: [group],
    buckets: rebuildBuckets(decisions),
    modelVersion: '',
    elapsedMs: 0,
  };
  const after = preferInGroup(before, 'g', 'c');
  expect(after.groups[0]).toMatchObject({ representativeId: 'c', rankedPhotoIds: ['c', 'a', 'b', 'd'] });
  // c keeps `closedEyes`, as only the rival bucket is taken away; d becomes a duplicate although
  // it had no bucket.
  expect(after.buckets).toMatchObject({ aiPick: ['c'], closedEyes: ['c'], duplicate: ['a', 'b', 'd'] });
  // In the order a, b, c, d, x; the outsider keeps its null.
  expect(after.decisions.map(({ groupRank }) => groupRank)).toEqual([2, 3, 1, 4, null]);
  expect(after.decisions[2].reasons.map(({ code }) => code)).toEqual(['aiPick', 'closedEyes']);
  // The result passed in must stay as it was.
  expect(before.buckets.aiPick).toEqual(['a', 'b']);
});
