import { expect, test } from 'vitest';
import type { BodyPoseGeom } from '#shared/body-pose';
import { turnBoxBack, type FaceBox } from '#shared/face-box';
import type { Rotation } from '#shared/editor-types';
import { hipLineOf } from './hip-line';

const pose = (joints: Record<number, [number, number]>) => {
  const keypoints = new Float32Array(3 * 33);
  for (const [joint, place] of Object.entries(joints)) keypoints.set([...place, 1], 3 * Number(joint));
  return { keypoints } as BodyPoseGeom;
};

test('hips lie across the body, however it leans', () => {
  // Lying in a photo twice as wide as high: the head on the left, the hips at 0.5.
  const lying = pose({ 11: [0.3, 0.4], 12: [0.3, 0.6], 23: [0.5, 0.45], 24: [0.5, 0.55] });
  const below = hipLineOf({ pose: lying }, 2)!;
  expect(below({ x: 0.5, y: 0.9 })).toBeCloseTo(0, 5);
  expect(below({ x: 0.4, y: 0.5 })).toBeLessThan(-0.1);
  expect(below({ x: 0.7, y: 0.5 })).toBeGreaterThan(0.2);
});

test.each<Rotation>([0, 90, 180, 270])('faces tell where hips are in a photo to be turned by %i°', (turn) => {
  const face = (x: number, y: number, size: number): FaceBox => ({
    ...{ left: x - size, top: y - size, right: x + size, bottom: y + 2 * size, score: 1 },
    landmarks: {
      rightEye: { x: x - size / 2, y },
      leftEye: { x: x + size / 2, y },
      noseTip: { x, y: y + size / 2 },
      mouthRight: { x: x - size / 3, y: y + size },
      mouthLeft: { x: x + size / 3, y: y + size },
    },
  });
  // A child beside a grown-up, in a square photo.
  const faceBoxes = [face(0.3, 0.1, 0.03), face(0.7, 0.5, 0.02)].map((box) => turnBoxBack(box, turn));
  const below = hipLineOf({ faceBoxes }, 1)!;
  const at = (x: number, y: number) => {
    const { left, top } = turnBoxBack({ left: x, top: y, right: x, bottom: y, score: 1 }, turn);
    return Math.sign(below({ x: left, y: top }));
  };
  expect([at(0.3, 0.3), at(0.3, 0.45), at(0.7, 0.6), at(0.7, 0.75)]).toEqual([-1, 1, -1, 1]);
});
