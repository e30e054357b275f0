import { expect, test } from 'vitest';
import { faceLandmarkBounds, hitTestFaceIndex, largestFaceIndex, type FaceGeom } from './face-geom';
import {
  deserializeBodyPose,
  deserializeFaceGeoms,
  serializeBodyPose,
  serializeFaceGeoms,
} from './persisted-geom';

const face = (landmarks: number[], rest: Partial<FaceGeom> = {}): FaceGeom => ({
  centerX: 0.5,
  chinY: 0.7,
  width: 0.2,
  ...rest,
  landmarks: Float32Array.from(landmarks),
});

test.each([
  ['without landmarks', face([]), [0.4, 0.43, 0.6, 0.7]],
  ['tiny and without landmarks', face([], { width: 0.02 }), [0.475, 0.673, 0.525, 0.7]],
  ['reaching over the edge', face([-0.25, 0.5, 0.5, 1.25]), [0, 0.5, 0.5, 1]],
])('the box of a face %s', (_name, given, box) => {
  const { x0, y0, x1, y1 } = faceLandmarkBounds(given);
  [x0, y0, x1, y1].forEach((value, index) => expect(value).toBeCloseTo(box[index], 10));
});

test('a click takes the smallest face around it, else the nearest', () => {
  const large = face([0, 0, 0.5, 0.5]);
  const small = face([0.25, 0.25, 0.5, 0.5]);
  const faces = [large, small, small, face([0.75, 0.75, 1, 1])];
  expect(hitTestFaceIndex(faces, 0.5, 0.25)).toBe(1);
  expect(hitTestFaceIndex(faces, 0.125, 0.125)).toBe(0);
  expect(hitTestFaceIndex(faces, 0.7, 0.7)).toBe(3);
  expect(hitTestFaceIndex([], 0.5, 0.5)).toBe(-1);
  expect([largestFaceIndex([small, large, large]), largestFaceIndex([])]).toEqual([1, 0]);
});

test('faces and poses come back from their file bit for bit', () => {
  const faces = [face([0.1, 1 / 3, -0.2, 1.1])];
  const pose = {
    keypoints: Float32Array.of(0.1, 0.2, 1),
    shoulderY: 0.3,
    hipY: -1,
    kneeY: -1,
    ankleY: -1,
    maskData: Float32Array.of(0, 1, 0.5, 0.1),
    maskWidth: 2,
    maskHeight: 2,
  };
  const throughFile = (value: unknown): unknown => JSON.parse(JSON.stringify(value));
  expect(deserializeFaceGeoms(throughFile(serializeFaceGeoms(faces)))).toEqual(faces);
  expect(deserializeBodyPose(throughFile(serializeBodyPose(pose)))).toEqual(pose);
});

test('damaged records read as not analysed', () => {
  expect([[], {}, null, [null]].map(deserializeFaceGeoms)).toEqual([null, null, null, null]);
  expect(deserializeFaceGeoms([{ centerX: 0.5, chinY: 0.7, width: 0.2 }])).toEqual([face([])]);
  expect([null, [], { keypoints: [] }].map(deserializeBodyPose)).toEqual([null, null, null]);
});
