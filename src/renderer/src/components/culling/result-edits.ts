/*
 * Applies the photographer's choice within a burst to a finished culling result. `preferInGroup`
 * ranks the burst anew, lets `place` rewrite each of its decisions and derives the buckets from
 * them again, so that the parts agree. A new result is returned and the given one is left
 * untouched.
 */
import { bucketsOf } from '#shared/culling-buckets';
import type {
  CullingBucketId,
  CullingBuckets,
  CullingDecision,
  CullingGroup,
  CullingReason,
  CullingResult,
} from '#shared/culling-types';

/** In the order in which they are shown. */
export const BUCKET_META = [
  { id: 'aiPick', label: 'AI精选' },
  { id: 'closedEyes', label: '闭眼' },
  { id: 'underexposed', label: '欠曝' },
  { id: 'overexposed', label: '过曝' },
  { id: 'blurry', label: '模糊' },
  { id: 'duplicate', label: '重复' },
] as const satisfies readonly { id: CullingBucketId; label: string }[];
export type ShownBucket = (typeof BUCKET_META)[number]['id'];

export const rebuildBuckets = (decisions: readonly CullingDecision[]): CullingBuckets =>
  bucketsOf(
    decisions,
    BUCKET_META.map(({ id }) => id),
  );

/** Whom the photo takes the first place of its burst from. */
export const loserAgainst = (photoId: string, { representativeId, photoIds }: CullingGroup) =>
  representativeId === photoId ? photoIds.find((id) => id !== photoId) : representativeId;

/** The photographer's choice becomes the only pick of its burst. */
export function preferInGroup(result: CullingResult, groupId: string, photoId: string): CullingResult {
  // The group must exist in the result; an unknown id would fail on the next line.
  const group = result.groups.find((other) => other.groupId === groupId)!;
  // The others follow in the order of `photoIds`, not of their former ranks: choosing c from a, b,
  // c, d gives c, a, b, d.
  const rankedPhotoIds = [photoId, ...group.photoIds.filter((id) => id !== photoId)];
  const ranks = new Map(rankedPhotoIds.map((id, index) => [id, index + 1]));
  const decisions = result.decisions.map((decision) => {
    const groupRank = ranks.get(decision.photoId);
    // Ranks start at 1, so only photos outside the burst stop here.
    if (!groupRank) return decision;
    return groupRank === 1
      ? place(decision, groupRank, 'duplicate', { code: 'aiPick', label: '摄影师指定为连拍组优选' })
      : place(decision, groupRank, 'aiPick', { code: 'duplicate', label: '连拍组内已另选优选' });
  });
  return {
    ...result,
    decisions,
    groups: result.groups.map((other) =>
      other === group ? { ...group, representativeId: photoId, rankedPhotoIds } : other,
    ),
    buckets: rebuildBuckets(decisions),
  };
}

/**
 * Swaps one bucket for its rival; the code of the reason doubles as the id of the bucket gained. A
 * chosen photo in `closedEyes` and `duplicate` ends in `closedEyes` and `aiPick`. The new reason
 * comes first and replaces an older one of the same code.
 */
function place(
  decision: CullingDecision,
  groupRank: number,
  lost: CullingBucketId,
  reason: CullingReason,
): CullingDecision {
  const kept = decision.buckets.filter((bucket) => bucket !== lost);
  return {
    ...decision,
    groupRank,
    buckets: kept.includes(reason.code) ? kept : [...kept, reason.code],
    reasons: [reason, ...decision.reasons.filter(({ code }) => code !== lost && code !== reason.code)],
  };
}
