import { clamp } from './clamp';
import type { CullingDecisionMetrics, CullingScene } from './culling-types';

type PreferenceKind =
  /** An AI pick approved or vetoed. */
  | 'accept_pick'
  | 'reject_pick'
  /** A photo rescued from a defect that it does not have. */
  | 'restore_reject'
  /** Another photo chosen as the best of its burst. */
  | 'group_prefer';

/** One judgement of the photographer on a culling result. */
export interface PreferenceEvent {
  id: string;
  /** In ms since the epoch. */
  at: number;
  scene: CullingScene;
  kind: PreferenceKind;
  photoId: string;
  /** With "group_prefer" only: the photo that lost, and the burst. */
  otherPhotoId?: string;
  groupId?: string;
  /** The photo's figures in the result; empty when it had none. */
  snapshot?: PreferenceSnapshot;
}

export interface PreferenceSnapshot extends Partial<Omit<CullingDecisionMetrics, 'faceCount'>> {
  score?: number;
}

/** What the judgements teach later runs. */
export interface CullingCalibration {
  /** Weights, 0.75..1.35, 1 being neutral. */
  technical: number;
  aesthetic: number;
  face: number;
  /** Added to the share of picks, -0.08..0.08. */
  pickRatioDelta: number;
  /** How many judgements it rests on. */
  sampleCount: number;
  /** In ms since the epoch. */
  updatedAt: number;
}

export const DEFAULT_CALIBRATION: Readonly<CullingCalibration> = {
  technical: 1,
  aesthetic: 1,
  face: 1,
  pickRatioDelta: 0,
  sampleCount: 0,
  updatedAt: 0,
};

const CALIBRATION_EVENTS = 200;
const BOOST_EVENTS = 300;

/** Each judgement moves the weights a little; only their sums are limited. */
export function deriveCalibration(events: readonly PreferenceEvent[]): CullingCalibration {
  const recent = events.slice(-CALIBRATION_EVENTS);
  const sum = { technical: 1, aesthetic: 1, face: 1, pickRatioDelta: 0 };
  for (const { kind, snapshot } of recent) {
    if (kind === 'accept_pick') {
      sum.aesthetic += 0.006;
      sum.pickRatioDelta += 0.001;
    } else if (kind === 'reject_pick') {
      sum.aesthetic -= 0.012 + ((snapshot?.aesthetic ?? 0) >= 70 ? 0.008 : 0);
      sum.pickRatioDelta -= 0.002;
    } else if (kind === 'restore_reject') {
      sum.technical -= 0.01;
      sum.face -= 0.008 + ((snapshot?.eyeOpenness ?? 0) >= 0.4 ? 0.01 : 0);
    } else if (kind === 'group_prefer' && snapshot) {
      if ((snapshot.blur ?? 40) >= 50) sum.technical += 0.006;
      if ((snapshot.aesthetic ?? 50) >= 60) sum.aesthetic += 0.008;
      if ((snapshot.eyeOpenness ?? 0) >= 0.55) sum.face += 0.006;
    }
  }
  const weight = (value: number) => clamp(value, 0.75, 1.35);
  return {
    technical: weight(sum.technical),
    aesthetic: weight(sum.aesthetic),
    face: weight(sum.face),
    pickRatioDelta: clamp(sum.pickRatioDelta, -0.08, 0.08),
    sampleCount: recent.length,
    updatedAt: Date.now(),
  };
}

const BOOSTS: Record<PreferenceKind, number> = {
  accept_pick: 8,
  reject_pick: -12,
  restore_reject: 10,
  group_prefer: 6,
};
const LOSER_BOOST = -4;

/** By photo id, what its score gains in later runs. */
export function preferenceBoostMap(
  events: readonly PreferenceEvent[],
  limit = BOOST_EVENTS,
): Record<string, number> {
  const sums = new Map<string, number>();
  const add = (id: string, boost: number) => sums.set(id, (sums.get(id) ?? 0) + boost);
  for (const { kind, photoId, otherPhotoId } of limit > 0 ? events.slice(-limit) : []) {
    // A list from elsewhere may hold kinds that are not known here.
    if (kind in BOOSTS) add(photoId, BOOSTS[kind]);
    if (kind === 'group_prefer' && otherPhotoId) add(otherPhotoId, LOSER_BOOST);
  }
  return Object.fromEntries([...sums].map(([id, sum]) => [id, clamp(sum, -20, 20)]));
}
