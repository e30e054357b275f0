import { clamp } from './clamp';
import type { CullingBucketId, CullingDecision } from './culling-types';
import { DEFAULT_PHOTO_MARKS, type PhotoMarks } from './library-types';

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

type Decision = Pick<CullingDecision, 'photoId' | 'buckets'> & { score?: number };
type Marks = Readonly<Record<string, PhotoMarks>>;
interface PlanOptions {
  keepManualMarks: boolean;
}

const SAME_SCORE = 1e-6;

/** 5 stars for the best of the picks, 1 for the worst, by score in between. */
export function ratingForAiPick(score: number, pickScores: readonly number[]): number {
  return ratingAmong([...pickScores].sort((a, b) => b - a))(score);
}

function ratingAmong(bestFirst: readonly number[]) {
  const [best, worst] = [bestFirst[0], bestFirst.at(-1)!];
  return (score: number) => {
    if (bestFirst.length <= 1) return 5;
    let share = (score - worst) / (best - worst);
    if (best <= worst + SAME_SCORE) {
      const rank = bestFirst.findIndex((other) => Math.abs(other - score) < SAME_SCORE);
      share = rank <= 0 ? 1 : 1 - rank / (bestFirst.length - 1);
    }
    return clamp(Math.round(1 + 4 * share), 1, 5);
  };
}

export function hasHardDefect(buckets: readonly CullingBucketId[]): boolean {
  return buckets.some((bucket) => HARD_BUCKETS.includes(bucket));
}

export function buildPickScoreMap(decisions: readonly Decision[]): Map<string, number> {
  const picks = decisions.filter(({ buckets }) => buckets.includes('aiPick'));
  const rating = ratingAmong(picks.map(({ score = 0 }) => score).sort((a, b) => b - a));
  return new Map(picks.map(({ photoId, score = 0 }) => [photoId, rating(score)]));
}

export function planMarkForDecision(
  { photoId, buckets }: Decision,
  pickRatings: ReadonlyMap<string, number>,
): CullingMarkPlan | null {
  const plan = (kind: CullingMarkPlan['kind'], flag: PhotoMarks['flag'], rating = 0): CullingMarkPlan => ({
    photoId,
    rating,
    flag,
    colorLabel: 'none',
    kind,
  });
  if (buckets.includes('aiPick')) return plan('pick', 'pick', pickRatings.get(photoId) ?? 3);
  if (hasHardDefect(buckets)) return plan('reject', 'reject');
  return buckets.includes('duplicate') ? plan('zero', 'none') : null;
}

/** Only the marks that would change, in the order of the decisions. */
export function planCullingMarks(
  decisions: readonly Decision[],
  marks: Marks,
  options: PlanOptions,
): CullingMarkPlan[] {
  return planAll(decisions, marks, options).plans;
}

export function previewCullingMarks(
  decisions: readonly Decision[],
  marks: Marks,
  options: PlanOptions,
): CullingMarkPreview {
  const { plans, skippedManual } = planAll(decisions, marks, options);
  const count = (kind: CullingMarkPlan['kind']) => plans.filter((plan) => plan.kind === kind).length;
  return {
    wouldPick: count('pick'),
    wouldReject: count('reject'),
    wouldZeroStar: count('zero'),
    skippedManual,
    wouldChange: plans.length,
  };
}

function planAll(decisions: readonly Decision[], marks: Marks, { keepManualMarks }: PlanOptions) {
  const pickRatings = buildPickScoreMap(decisions);
  const plans: CullingMarkPlan[] = [];
  let skippedManual = 0;
  for (const decision of decisions) {
    const current = marks[decision.photoId] ?? DEFAULT_PHOTO_MARKS;
    if (keepManualMarks && !haveSameMarks(current, DEFAULT_PHOTO_MARKS)) {
      skippedManual++;
      continue;
    }
    const plan = planMarkForDecision(decision, pickRatings);
    if (plan && !haveSameMarks(plan, current)) plans.push(plan);
  }
  return { plans, skippedManual };
}

const haveSameMarks = (a: PhotoMarks, b: PhotoMarks) =>
  a.rating === b.rating && a.flag === b.flag && a.colorLabel === b.colorLabel;
