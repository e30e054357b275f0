import type { CullingBucketId, CullingDecision } from './culling-types';

export const CULLING_BUCKETS = [
  'aiPick',
  'closedEyes',
  'underexposed',
  'overexposed',
  'blurry',
  'duplicate',
  'faceBlurry',
] as const satisfies readonly CullingBucketId[];

/** The ids of the photos in each of the buckets, in the order of the decisions. */
export function bucketsOf<B extends CullingBucketId>(
  decisions: readonly CullingDecision[],
  buckets: readonly B[],
): Record<B, string[]> {
  const idsIn = (bucket: B) => [
    ...new Set(
      decisions.filter((decision) => decision.buckets.includes(bucket)).map(({ photoId }) => photoId),
    ),
  ];
  return Object.fromEntries(buckets.map((bucket) => [bucket, idsIn(bucket)])) as Record<B, string[]>;
}
