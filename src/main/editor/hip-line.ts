import type { BodyPoseGeom } from '#shared/body-pose';
import { turnToUpright, type FaceBox } from '#shared/face-box';
import type { Findings } from '#shared/findings';
import type { Point } from '#shared/rect';

/** How far below the hips of whoever stands there a place of the photo lies, in heights of their body. */
export type BelowHips = (place: Point) => number;

const SHOULDERS = [11, 12];
const HIPS = [23, 24];
const SEEN = 0.5;
/** Of a body's height. */
const TORSO = 0.29;

/** Null where nothing tells. Places are fractions of a photo of that aspect ratio (width / height). */
export function hipLineOf({ pose, faceBoxes }: Findings, aspect: number): BelowHips | null {
  return (pose && fromPose(pose, aspect)) ?? fromFaces(faceBoxes ?? [], aspect);
}

function fromPose({ keypoints }: BodyPoseGeom, aspect: number): BelowHips | null {
  if ([...SHOULDERS, ...HIPS].some((joint) => keypoints[3 * joint + 2] < SEEN)) return null;
  const middle = ([left, right]: number[]) => ({
    x: ((keypoints[3 * left] + keypoints[3 * right]) / 2) * aspect,
    y: (keypoints[3 * left + 1] + keypoints[3 * right + 1]) / 2,
  });
  const [shoulders, hips] = [middle(SHOULDERS), middle(HIPS)];
  const torso = { x: hips.x - shoulders.x, y: hips.y - shoulders.y };
  const square = torso.x ** 2 + torso.y ** 2;
  if (square < 1e-6) return null;
  return ({ x, y }) => (((x * aspect - hips.x) * torso.x + (y - hips.y) * torso.y) / square) * TORSO;
}

/** What lies between eyes and mouth tells a body's size, and faces how the photo was held. */
const BODY_IN_FACES = 24;
const EYES_TO_HIPS = 9;
const DOWN = { 0: { x: 0, y: 1 }, 90: { x: 1, y: 0 }, 180: { x: 0, y: -1 }, 270: { x: -1, y: 0 } };

function fromFaces(boxes: readonly FaceBox[], aspect: number): BelowHips | null {
  const down = DOWN[turnToUpright(boxes, aspect)];
  const people = boxes.flatMap(({ landmarks }) => {
    if (!landmarks) return [];
    const { rightEye, leftEye, mouthRight, mouthLeft } = landmarks;
    const eyes = { x: ((rightEye.x + leftEye.x) / 2) * aspect, y: (rightEye.y + leftEye.y) / 2 };
    const mouth = { x: ((mouthRight.x + mouthLeft.x) / 2) * aspect, y: (mouthRight.y + mouthLeft.y) / 2 };
    const size = Math.hypot(mouth.x - eyes.x, mouth.y - eyes.y);
    return size > 0 ? { eyes, size } : [];
  });
  if (people.length === 0) return null;
  return ({ x, y }) => {
    let nearest = Infinity;
    let below = 0;
    for (const { eyes, size } of people) {
      const [right, under] = [x * aspect - eyes.x, y - eyes.y];
      const aside = Math.abs(right * down.y - under * down.x) / size;
      if (aside >= nearest) continue;
      nearest = aside;
      below = (right * down.x + under * down.y) / size;
    }
    return (below - EYES_TO_HIPS) / BODY_IN_FACES;
  };
}
