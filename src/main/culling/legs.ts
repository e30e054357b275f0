import sharp from 'sharp';
import { turnToUpright, type FaceBox } from '#shared/face-box';
import type { AnalysisPhoto } from './analysis-photo';
import { bytesOf } from './face-sheets';

/**
 * How far below a chin the photo ends, in heights of the face: from the thighs down to the ground before the feet. The
 * faces of whole figures are small: that they are faces is told by their bodies, too.
 */
const THIGHS = 4.5;
const GROUND = 13;
/** The model sees no more people at once. */
const BODIES = 2;
const LONG_EDGE = 640;

/** The photo for the page to look for bodies in, where its lower edge may cut legs. */
export async function drawBodies(
  { samples, width, height }: AnalysisPhoto,
  faces: readonly { box: FaceBox }[],
): Promise<Buffer | undefined> {
  const boxes = faces.map(({ box }) => box);
  const mayShowLegs = boxes.some(({ top, bottom }) => {
    const below = (1 - bottom) / (bottom - top);
    return below > THIGHS && below < GROUND;
  });
  if (!mayShowLegs || boxes.length > BODIES || turnToUpright(boxes, width / height) !== 0) return undefined;
  return sharp(bytesOf(samples), { raw: { width, height, channels: 3 } })
    .resize(LONG_EDGE, LONG_EDGE, { fit: 'inside' })
    .jpeg({ quality: 85 })
    .toBuffer();
}

/** Its joints, as the page tells them. */
export type Body = readonly number[];

const jointOf = (body: Body, joint: number) => {
  const [x, y, visibility] = body.slice(3 * joint, 3 * joint + 3);
  return { x, y, visibility };
};

const NOSE = 0;

/** The model takes trees and coats for people, too: those have no face. */
export function hasFace(body: Body, { left, top, right, bottom }: FaceBox): boolean {
  const { x, y } = jointOf(body, NOSE);
  return x > left && x < right && y > top && y < bottom;
}

/** Of each leg: hip, knee, ankle. */
const LEGS = [
  [23, 25, 27],
  [24, 26, 28],
];
/** The model guesses where hidden joints are, and those outside of the photo. */
const SEEN = 0.7;
/** Of the thigh or the shin above it: so near to the edge, a joint is cut. A foot reaches as far below its ankle. */
const NEAR = 0.22;

/** Whether the lower edge cuts somebody's legs at a knee or an ankle: through the thighs, a photo may end. */
export function cutsLegs(bodies: readonly Body[], faces: readonly { box: FaceBox }[]): boolean {
  return bodies.some((body) => {
    const isCut = (above: number, joint: number) => {
      const { y, visibility } = jointOf(body, joint);
      return visibility >= SEEN && Math.abs(1 - y) < NEAR * Math.abs(y - jointOf(body, above).y);
    };
    return (
      faces.some(({ box }) => hasFace(body, box)) &&
      LEGS.some(([hip, knee, ankle]) => isCut(hip, knee) || isCut(knee, ankle))
    );
  });
}
