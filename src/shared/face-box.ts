import type { Rotation } from './editor-types';
import type { NormRect } from './face-geom';
import type { Point } from './rect';
import { turnBack, turnPoint } from './turned-place';

export interface FaceBox extends NormRect {
  /** The detector's confidence, 0..1. */
  score: number;
  landmarks?: FaceBoxLandmarks;
}

/** Normalised like the box; left and right are the subject's own. */
type FaceBoxLandmarks = Record<
  'rightEye' | 'leftEye' | 'noseTip' | 'mouthRight' | 'mouthLeft',
  { x: number; y: number }
>;

/** The clockwise turn that brings most of the faces upright in a picture of this aspect ratio (width / height). */
export function turnToUpright(faces: readonly FaceBox[], aspect: number): Rotation {
  let [across, up] = [0, 0];
  for (const { landmarks, score } of faces) {
    if (!landmarks) continue;
    const { rightEye, leftEye, mouthRight, mouthLeft } = landmarks;
    const x = (rightEye.x + leftEye.x - mouthRight.x - mouthLeft.x) * aspect;
    const y = mouthRight.y + mouthLeft.y - rightEye.y - leftEye.y;
    const length = Math.hypot(x, y) || 1;
    across += (score * x) / length;
    up += (score * y) / length;
  }
  if (Math.abs(across) <= Math.abs(up)) return up < 0 ? 180 : 0;
  return across > 0 ? 270 : 90;
}

/** A face found in a picture that was turned clockwise for it, as it lies in the picture itself. */
export function turnBoxBack({ landmarks, ...box }: FaceBox, turn: Rotation): FaceBox {
  const back = (point: Point) => turnPoint(point, turnBack(turn));
  const [a, b] = [back({ x: box.left, y: box.top }), back({ x: box.right, y: box.bottom })];
  const points = landmarks && Object.entries(landmarks).map(([name, point]) => [name, back(point)]);
  return {
    left: Math.min(a.x, b.x),
    top: Math.min(a.y, b.y),
    right: Math.max(a.x, b.x),
    bottom: Math.max(a.y, b.y),
    score: box.score,
    ...(points && { landmarks: Object.fromEntries(points) as FaceBoxLandmarks }),
  };
}
