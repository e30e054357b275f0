import type { LandmarkShift } from './landmark-shift';

/** Of a face's width: no landmark moves farther. */
export const MAX_DISPLACEMENT = 0.36;

/** Takes back landmarks that were moved too far, and leaves the others alone. Answers how far the farthest was. */
export function guardLandmarkDisplacements({ dx, dy }: LandmarkShift, faceWidth: number): number {
  const budget = MAX_DISPLACEMENT * faceWidth;
  let farthest = 0;
  for (let i = 0; i < dx.length; i++) {
    const length = Math.hypot(dx[i], dy[i]);
    farthest = Math.max(farthest, length);
    if (length <= budget) continue;
    dx[i] *= budget / length;
    dy[i] *= budget / length;
  }
  return farthest;
}

/** The farthest that any of these landmarks is moved. */
export const maxDisplacementPx = ({ dx, dy }: LandmarkShift, landmarks: readonly number[]): number =>
  landmarks.reduce((most, i) => Math.max(most, Math.hypot(dx[i], dy[i])), 0);
