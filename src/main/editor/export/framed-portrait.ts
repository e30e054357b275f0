import { invert, mapPoint, type AffineMap } from '#shared/affine-map';
import type { BodyPoseGeom } from '#shared/body-pose';
import { clamp } from '#shared/clamp';
import { displayedFrame, pictureToFrame, UNIT } from '#shared/displayed-frame';
import type { EditGeometry } from '#shared/editor-types';
import type { FaceGeom } from '#shared/face-geom';
import type { Size } from '#shared/rect';

interface Portrait {
  faceGeoms?: readonly FaceGeom[] | null;
  bodyPose?: BodyPoseGeom | null;
}

/** What was found in the whole picture, where it lies in the frame; outside of that, beyond 0..1. */
export function framePortrait({ faceGeoms, bodyPose }: Portrait, picture: Size, geometry: EditGeometry) {
  const toFrame = pictureToFrame(displayedFrame(picture, geometry), UNIT, UNIT);
  return {
    faceGeoms: (faceGeoms ?? []).map((face) => frameFace(face, toFrame)),
    bodyPose: bodyPose ? frameBody(bodyPose, toFrame) : null,
  };
}

/** In the face mesh. */
const CHIN = 152;

function frameFace(face: FaceGeom, toFrame: AffineMap): FaceGeom {
  // Nothing is done to such a face, but the others keep their numbers.
  if (face.landmarks.length === 0) return face;
  const landmarks = mapPoints(face.landmarks, 2, toFrame);
  const across = landmarks.filter((_, index) => index % 2 === 0);
  const left = Math.min(...across);
  const right = Math.max(...across);
  return {
    centerX: (left + right) / 2,
    chinY: clamp(landmarks[2 * CHIN + 1] ?? 0, 0, 1),
    width: Math.max(0.001, right - left),
    landmarks,
  };
}

/** The joints, left and right, that each height is the mean of. */
const HEIGHTS = { shoulderY: [11, 12], hipY: [23, 24], kneeY: [25, 26], ankleY: [27, 28] } as const;
const MIN_VISIBILITY = 0.3;

function frameBody(pose: BodyPoseGeom, toFrame: AffineMap): BodyPoseGeom {
  const keypoints = mapPoints(pose.keypoints, 3, toFrame);
  const height = (joints: readonly number[]) => {
    const seen = joints.filter((joint) => keypoints[3 * joint + 2] > MIN_VISIBILITY);
    return seen.length === 0
      ? -1
      : seen.reduce((sum, joint) => sum + keypoints[3 * joint + 1], 0) / seen.length;
  };
  return {
    keypoints,
    shoulderY: height(HEIGHTS.shoulderY),
    hipY: height(HEIGHTS.hipY),
    kneeY: height(HEIGHTS.kneeY),
    ankleY: height(HEIGHTS.ankleY),
    ...frameMask(pose, invert(toFrame)),
  };
}

function mapPoints(points: Float32Array, stride: number, map: AffineMap): Float32Array {
  const mapped = points.slice();
  for (let at = 0; at < points.length; at += stride) {
    const { x, y } = mapPoint(map, { x: points[at], y: points[at + 1] });
    mapped.set([x, y], at);
  }
  return mapped;
}

/** In a grid as fine as before; no person is beyond the picture. */
function frameMask({ maskData, maskWidth, maskHeight }: BodyPoseGeom, toPicture: AffineMap) {
  const framed = new Float32Array(maskData.length);
  for (let row = 0, at = 0; row < maskHeight; row++) {
    for (let column = 0; column < maskWidth; column++, at++) {
      const place = { x: (column + 0.5) / maskWidth, y: (row + 0.5) / maskHeight };
      const { x, y } = mapPoint(toPicture, place);
      if (x < 0 || x >= 1 || y < 0 || y >= 1) continue;
      framed[at] = maskData[Math.floor(y * maskHeight) * maskWidth + Math.floor(x * maskWidth)]!;
    }
  }
  return { maskData: framed, maskWidth, maskHeight };
}
