import type { NormRect } from './face-geom';

export interface FaceBox extends NormRect {
  /** The detector's confidence, 0..1. */
  score: number;
  landmarks?: FaceBoxLandmarks;
}

/** Normalised like the box; left and right are the subject's own. */
export type FaceBoxLandmarks = Record<
  'rightEye' | 'leftEye' | 'noseTip' | 'mouthRight' | 'mouthLeft',
  { x: number; y: number }
>;
