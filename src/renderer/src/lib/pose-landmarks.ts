/*
 * Turns the pose model's answer into the body geometry of a photo, or null when it doesn't clearly
 * show one person. Poses are first turned back onto the unturned photo, then compared with each
 * other and with the faces. Only if one person remains is the mask computed, which must confirm
 * the body before a reduced copy of it is kept.
 */
import type { BodyPoseGeom } from '#shared/body-pose';
import type { Rotation } from '#shared/editor-types';
import type { FaceGeom } from '#shared/face-geom';
import type { MattePlane } from '#shared/matte-types';
import { planeValueAt } from '#shared/plane-value';
import type { Size } from '#shared/rect';
import { turnBack } from '#shared/turned-place';
import { sampleBilinear } from './skin-color-voter';
import { runPortraitVision } from './portrait-vision';
import { computePersonMask } from './skin-alpha';
import { turnPoints } from './turned-photo';

/**
 * Joint numbers of the pose model; the triple of joint j starts at 3j.
 */
const SHOULDERS = [11, 12] as const;
const HIPS = [23, 24] as const;
const KNEES = [25, 26] as const;
const ANKLES = [27, 28] as const;

/** The mask goes into the photo's edit file. */
const MASK_LONG_EDGE = 256;

/** Null unless the photo shows exactly one person. The faces tell of those that the pose model overlooks. */
export async function computeBodyPoseGeom(
  photo: ImageData,
  turn: Rotation = 0,
  faces: readonly FaceGeom[] = [],
): Promise<BodyPoseGeom | null> {
  // The stride of 3 steps over the visibility, which is no place.
  const poses = (await runPortraitVision('poses', photo, turn)).map((pose) =>
    turnPoints(pose, turnBack(turn), 3),
  );
  const [first, ...others] = poses;
  if (!first || !others.every((pose) => isSamePerson(first, pose, photo)) || hasSecondFace(faces))
    return null;
  const mask = await computePersonMask(photo, turn);
  // The mask is read at the turned-back joints, so it has to lie on the unturned photo too. It is
  // tested at full size and reduced only for keeping.
  return shareOnPerson(first, mask) > 0.4 ? geomFromLandmarks(first, reduced(mask)) : null;
}

/** The model sees bodies in rocks and trees too. */
function shareOnPerson(pose: Float32Array, mask: MattePlane): number {
  if (mask.data.length === 0) return 0;
  // Joints outside the picture have no mask value and are left out of the mean. If all four are
  // outside, the sum stays 0 and the pose is refused.
  const torso = [...SHOULDERS, ...HIPS].map((joint) => [pose[3 * joint], pose[3 * joint + 1]]);
  const shown = torso.filter((place) => place.every((value) => value >= 0 && value <= 1));
  return shown.reduce((sum, [x, y]) => sum + planeValueAt(mask, x, y) / shown.length, 0);
}

/** The model finds some people twice. */
function isSamePerson(a: Float32Array, b: Float32Array, { width, height }: Size): boolean {
  // Measured in pixels, since x and y are shares of different lengths.
  const distance = (one: Float32Array, i: number, other: Float32Array, j: number) =>
    Math.hypot((one[3 * i] - other[3 * j]) * width, (one[3 * i + 1] - other[3 * j + 1]) * height);
  const [left, right] = SHOULDERS;
  // The wider of the two shoulder spans sets the limit, as a body seen from the side has its
  // shoulders close together.
  const near = Math.max(distance(a, left, a, right), distance(b, left, b, right)) / 4;
  return SHOULDERS.every((shoulder) => distance(a, shoulder, b, shoulder) <= near);
}

/** Those far behind don't count. */
function hasSecondFace(faces: readonly FaceGeom[]): boolean {
  // With one face, second is 0 and fails the test; with none, the comparison with NaN is false as
  // well. Sorting works on the mapped copy, not on the caller's list.
  const [largest, second = 0] = faces.map(({ width }) => width).sort((a, b) => b - a);
  return second >= largest / 2;
}

function geomFromLandmarks(keypoints: Float32Array, mask: MattePlane): BodyPoseGeom {
  return {
    keypoints,
    shoulderY: avgVisibleY(keypoints, SHOULDERS),
    hipY: avgVisibleY(keypoints, HIPS),
    kneeY: avgVisibleY(keypoints, KNEES),
    ankleY: avgVisibleY(keypoints, ANKLES),
    maskData: mask.data,
    maskWidth: mask.width,
    maskHeight: mask.height,
  };
}

function avgVisibleY(keypoints: Float32Array, joints: readonly number[]): number {
  // The limit is rounded to 32 bits like the stored values; otherwise a stored 0.3, slightly above
  // the exact one, would pass.
  const heights = joints
    .filter((joint) => keypoints[3 * joint + 2] > Math.fround(0.3))
    .map((joint) => keypoints[3 * joint + 1]);
  // -1 marks a height for which no joint was seen well enough.
  return heights.length > 0 ? heights.reduce((sum, y) => sum + y) / heights.length : -1;
}

function reduced(mask: MattePlane): MattePlane {
  const scale = MASK_LONG_EDGE / Math.max(mask.width, mask.height);
  if (scale >= 1) return mask;
  const [width, height] = [mask.width, mask.height].map((edge) => Math.max(1, Math.round(edge * scale)));
  // Goes by the middle of each cell: from 512 to 256, cell 0 reads at 0.5, halfway between the
  // first two. Without the half steps the mask would shift towards the top left.
  const place = (index: number, to: number, from: number) => Math.max(0, ((index + 0.5) * from) / to - 0.5);
  const data = Float32Array.from({ length: width * height }, (_, index) =>
    sampleBilinear(
      mask.data,
      mask.width,
      mask.height,
      place(index % width, width, mask.width),
      place(Math.floor(index / width), height, mask.height),
    ),
  );
  return { data, width, height };
}
