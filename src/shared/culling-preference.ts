import type { CullingDecisionMetrics, CullingScene } from './culling-types';

export type PreferenceKind =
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
