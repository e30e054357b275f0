import type { CullingBucketId } from './culling-types';
import type { PhotoMarks } from './library-types';

export const HARD_BUCKETS: readonly CullingBucketId[] = [
  'blurry',
  'underexposed',
  'overexposed',
  'closedEyes',
];

/** The marks that a culling run proposes for one photo. */
export interface CullingMarkPlan extends PhotoMarks {
  photoId: string;
  colorLabel: 'none';
  /** "zero": no stars and no flag. */
  kind: 'pick' | 'reject' | 'zero';
}

/** What writing the marks would do. */
export interface CullingMarkPreview {
  wouldPick: number;
  wouldReject: number;
  wouldZeroStar: number;
  skippedManual: number;
  wouldChange: number;
}
