/*
 * Checks how open eyes are judged, by two separate ways: from blink scores and from the height of
 * an eye against its width. It also covers how the faces of one photo are summed up, and that
 * missing faces or points count as open eyes.
 */
import { expect, test } from 'vitest';
import {
  aggregateEyeBlinkFaces,
  EAR_LEFT,
  eyeAspectRatio,
  opennessFromEar,
  scoreFromBlendshapeMap,
} from './culling-eye-blink';

/**
 * No score for the right corner of the mouth is given, so it counts as 0 and the left one decides.
 */
const shapes = (left: number, right: number, smile: number) =>
  Object.entries({ eyeBlinkLeft: left, eyeBlinkRight: right, mouthSmileLeft: smile }).map(
    ([name, score]) => ({
      categoryName: name === 'eyeBlinkLeft' ? '' : name,
      displayName: name,
      score,
    }),
  );

// The eye that is more closed decides: 1 - 0.9 = 0.1. The last row smiles at exactly 0.45, which
// isn't enough.
test.each([
  [0.9, 0.85, 0.1, 0.1, false],
  [0.05, 0.08, 0.6, 0.92, true],
  [0.2, 0.1, 0.45, 0.8, false],
])('blinks of %d and %d, a smile of %d', (left, right, smile, openness, smiles) => {
  const face = scoreFromBlendshapeMap(shapes(left, right, smile));
  expect(face.eyeOpenness).toBeCloseTo(openness, 5);
  expect(face.smile).toBe(smiles);
});

test('the worst pair of eyes counts, and anyone who laughs excuses narrow ones', () => {
  const judge = (eyeOpenness: number) =>
    aggregateEyeBlinkFaces([
      { eyeOpenness: 0.9, smile: true },
      { eyeOpenness, smile: false },
    ]);
  expect(judge(0.2)).toMatchObject({ faceCount: 2, minEyeOpenness: 0.2, smileExempt: true });
  // Somebody smiles here too, but 0.4 is above the limit of 0.35 and needs no excuse.
  expect(judge(0.4).smileExempt).toBe(false);
  expect(aggregateEyeBlinkFaces([])).toEqual({
    faceCount: 0,
    minEyeOpenness: 1,
    smileExempt: false,
    faces: [],
  });
});

test('an eye is as open as it is high', () => {
  expect([0.1, 0.19, 0.28].map((ratio) => Number(opennessFromEar(ratio).toFixed(5)))).toEqual([0, 0.5, 1]);
  const points: { x: number; y: number }[] = [];
  // An eye 4 wide and 2 high at both pairs of points: (2 + 2) / (2 × 4) = 0.5.
  EAR_LEFT.forEach((index, corner) => {
    points[index] = { x: [0, 1, 3, 4, 3, 1][corner], y: [0, 1, 1, 0, -1, -1][corner] };
  });
  expect(eyeAspectRatio(points, EAR_LEFT)).toBe(0.5);
  expect(eyeAspectRatio([], EAR_LEFT)).toBe(1);
});
