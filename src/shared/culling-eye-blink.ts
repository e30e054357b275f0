import { clamp } from './clamp';
import type { EyeBlinkFace, EyeBlinkResult } from './culling-types';
import type { Point } from './rect';

export const BS_EYE_BLINK_LEFT = 'eyeBlinkLeft';
export const BS_EYE_BLINK_RIGHT = 'eyeBlinkRight';
export const BS_MOUTH_SMILE_LEFT = 'mouthSmileLeft';
export const BS_MOUTH_SMILE_RIGHT = 'mouthSmileRight';
const SMILE = 0.45;
/** Wider eyes than these need no smile to explain them. */
const NARROW = 0.35;

/** Of the face mesh: one corner of the eye, two points above, the other corner, two points below. */
export const EAR_LEFT = [33, 160, 158, 133, 153, 144] as const;
export const EAR_RIGHT = [362, 385, 387, 263, 373, 380] as const;

interface Blendshape {
  categoryName: string;
  displayName: string;
  score: number;
}

export function scoreFromBlendshapeMap(shapes: readonly Blendshape[]): EyeBlinkFace {
  const scoreOf = (name: string) =>
    clamp(shapes.find((shape) => (shape.categoryName || shape.displayName) === name)?.score ?? 0, 0, 1);
  const [blinkLeft, blinkRight] = [scoreOf(BS_EYE_BLINK_LEFT), scoreOf(BS_EYE_BLINK_RIGHT)];
  return {
    eyeOpenness: clamp(1 - Math.max(blinkLeft, blinkRight), 0, 1),
    smile: Math.max(scoreOf(BS_MOUTH_SMILE_LEFT), scoreOf(BS_MOUTH_SMILE_RIGHT)) > SMILE,
    blinkLeft,
    blinkRight,
  };
}

/** The height of an eye against its width. */
export function eyeAspectRatio(landmarks: readonly Point[], indices: readonly number[]): number {
  const points = indices.map((index) => landmarks[index]);
  if (points.some((point) => !point)) return 1;
  const distance = (a: number, b: number) => Math.hypot(points[a].x - points[b].x, points[a].y - points[b].y);
  const width = distance(0, 3);
  return width < 1e-6 ? 1 : (distance(1, 5) + distance(2, 4)) / (2 * width);
}

export const opennessFromEar = (ratio: number): number => clamp((ratio - 0.1) / 0.18, 0, 1);

/** One smiling face excuses the narrow eyes of another: people laugh together. */
export function aggregateEyeBlinkFaces(
  faces: readonly EyeBlinkFace[],
): Omit<EyeBlinkResult, 'backend' | 'error'> {
  const minEyeOpenness = Math.min(1, ...faces.map(({ eyeOpenness }) => eyeOpenness));
  return {
    faceCount: faces.length,
    minEyeOpenness,
    smileExempt: minEyeOpenness < NARROW && faces.some(({ smile }) => smile),
    faces: [...faces],
  };
}
