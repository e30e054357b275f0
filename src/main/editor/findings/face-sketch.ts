import type { FaceBox } from '#shared/face-box';
import { faceLandmarkBounds, type FaceGeom } from '#shared/face-geom';
import type { Point, Size } from '#shared/rect';
import { between, distance, meshPoints } from './face-features';

/** As much of a face as the face tools go by, in pixels. */
export interface FaceSketch {
  left: number;
  top: number;
  right: number;
  bottom: number;
  /** From one side of the face to the other. */
  width: number;
  eyes: { outer: Point; inner: Point; below: Point }[];
  /** Each as a line through its hairs, and how far these reach beside it. */
  brows: { line: Point[]; reach: number }[];
  mouth: [Point, Point];
  nostrils: Point[];
  chin: Point;
}

const EYES = [
  [33, 133, 145],
  [263, 362, 374],
];
/** Upper and lower edge from the outer end to the inner one. */
const BROWS = [
  [70, 46, 105, 52, 107, 55],
  [300, 276, 334, 282, 336, 285],
];
const MOUTH = [61, 291];
const NOSTRILS = [98, 327];
const CHIN = 152;

export function sketchOfMesh(face: FaceGeom, photo: Size): FaceSketch {
  const { x0, y0, x1, y1 } = faceLandmarkBounds(face);
  const at = (...indices: number[]) => meshPoints(face, photo, indices);
  const [mouth, other] = at(...MOUTH);
  return {
    left: x0 * photo.width,
    right: x1 * photo.width,
    top: y0 * photo.height,
    bottom: y1 * photo.height,
    width: (x1 - x0) * photo.width,
    eyes: EYES.map((indices) => {
      const [outer, inner, below] = at(...indices);
      return { outer, inner, below };
    }),
    brows: BROWS.map((indices) => {
      const [outer, underOuter, top, bottom, inner, underInner] = at(...indices);
      const [end, middle] = [between(outer, underOuter), between(top, bottom)];
      return {
        // The outer end is thin, more skin than hair: there shine would stay as a pale spot.
        line: [between(end, middle), middle, between(inner, underInner)],
        reach: distance(top, bottom) / 2,
      };
    }),
    mouth: [mouth, other],
    nostrils: at(...NOSTRILS),
    chin: at(CHIN)[0],
  };
}

/** Of a face in profile, from the detector's five points. */
export function sketchOfBox({ landmarks, ...box }: FaceBox, photo: Size): FaceSketch | null {
  if (!landmarks) return null;
  const place = ({ x, y }: Point): Point => ({ x: x * photo.width, y: y * photo.height });
  const [right, left] = [place(landmarks.rightEye), place(landmarks.leftEye)];
  const mouth: [Point, Point] = [place(landmarks.mouthRight), place(landmarks.mouthLeft)];
  const [eyes, lips] = [between(right, left), between(...mouth)];
  // From the side the eyes lie close together, from above they are close to the mouth.
  const unit = Math.max(1, distance(right, left), distance(eyes, lips));
  const down = { x: (lips.x - eyes.x) / unit, y: (lips.y - eyes.y) / unit };
  const length = Math.hypot(down.x, down.y) || 1;
  const [x, y] = [down.x / length, down.y / length];
  const move = (from: Point, across: number, along: number): Point => ({
    x: from.x + unit * (along * x + across * y),
    y: from.y + unit * (along * y - across * x),
  });
  return {
    left: box.left * photo.width,
    right: box.right * photo.width,
    top: box.top * photo.height,
    bottom: box.bottom * photo.height,
    width: 2 * unit,
    eyes: [right, left].map((eye) => ({
      outer: move(eye, -0.22, 0),
      inner: move(eye, 0.22, 0),
      below: move(eye, 0, 0.07),
    })),
    brows: [right, left].map((eye) => ({
      line: [-0.25, 0.25].map((across) => move(eye, across, -0.33)),
      reach: 0.08 * unit,
    })),
    mouth,
    nostrils: [place(landmarks.noseTip)],
    chin: move(lips, 0, 0.75),
  };
}
