import { expect, test } from 'vitest';
import { defaultGeometry } from '#shared/editor-types';
import { framePortrait } from './framed-portrait';

test('faces and bodies move with the pixels of the picture', () => {
  const landmarks = new Float32Array(2 * 468).fill(0.25);
  landmarks.set([0.3, 0.1]);
  landmarks.set([0.25, 0.4], 2 * 152);
  const keypoints = new Float32Array(3 * 33);
  keypoints.set([0.1, 0.2, 0.9, 0.3, 0.2, 0.1], 3 * 11);
  const portrait = {
    faceGeoms: [{ centerX: 0.275, chinY: 0.4, width: 0.05, landmarks }],
    bodyPose: {
      keypoints,
      shoulderY: 0.2,
      hipY: -1,
      kneeY: -1,
      ankleY: -1,
      maskData: Float32Array.of(1, 2, 3, 4),
      maskWidth: 2,
      maskHeight: 2,
    },
  };
  // The source's top-left quarter, turned clockwise.
  const crop = { x: 0.5, y: 0, width: 0.5, height: 0.5 };
  const framed = framePortrait(
    portrait,
    { width: 800, height: 600 },
    { ...defaultGeometry(), rotation: 90, crop },
  );
  const [face] = framed.faceGeoms;
  expect([face.centerX, face.chinY, face.width]).toEqual(
    [0.5, 0.5, 0.6].map((value) => expect.closeTo(value, 5)),
  );
  const { bodyPose } = framed;
  expect([bodyPose!.shoulderY, bodyPose!.hipY]).toEqual([expect.closeTo(0.2, 5), -1]);
  expect([...bodyPose!.maskData]).toEqual([1, 1, 1, 1]);
});
