import type { LandmarkShift } from './landmark-shift';

/** Of a face's width: no landmark moves farther. */
const MAX_DISPLACEMENT = 0.36;

/** Takes back landmarks that were moved too far, and leaves the others alone. */
export function guardLandmarkDisplacements({ dx, dy }: LandmarkShift, faceWidth: number) {
  const budget = MAX_DISPLACEMENT * faceWidth;
  for (let i = 0; i < dx.length; i++) {
    const length = Math.hypot(dx[i], dy[i]);
    if (length <= budget) continue;
    dx[i] *= budget / length;
    dy[i] *= budget / length;
  }
}

/** The farthest that any of these landmarks is moved. */
export const maxDisplacementPx = ({ dx, dy }: LandmarkShift, landmarks: readonly number[]): number =>
  landmarks.reduce((most, i) => Math.max(most, Math.hypot(dx[i], dy[i])), 0);
