import { clamp } from '#shared/clamp';
import type { FaceBox } from '#shared/face-box';
import { faceLandmarkBounds, faceLandmarkX, faceLandmarkY, type FaceGeom } from '#shared/face-geom';
import { smoothstep } from '#shared/ramps';
import type { Point, Size } from '#shared/rect';

/** What skin tools leave alone: all within an outline or close to a line. Places are in the mask's cells. */
export interface Feature {
  path: readonly Point[];
  closed?: boolean;
  /** How far it is felt around the path, softly. */
  reach: number;
  /** Up to here, fully. */
  core?: number;
}

const EYES = [
  [33, 246, 161, 160, 159, 158, 157, 173, 133, 155, 154, 153, 145, 144, 163, 7],
  [263, 466, 388, 387, 386, 385, 384, 398, 362, 382, 381, 380, 374, 373, 390, 249],
];
export const LIPS = [
  61, 185, 40, 39, 37, 0, 267, 269, 270, 409, 291, 375, 321, 405, 314, 17, 84, 181, 91, 146,
];
/** What an open mouth shows between them. */
export const BETWEEN_LIPS = [
  78, 191, 80, 81, 82, 13, 312, 311, 310, 415, 308, 324, 318, 402, 317, 14, 87, 178, 88, 95,
];

export const meshPoints = (face: FaceGeom, { width, height }: Size, indices: readonly number[]): Point[] =>
  indices.map((index) => ({
    x: faceLandmarkX(face, index) * width,
    y: faceLandmarkY(face, index) * height,
  }));

export const distance = (a: Point, b: Point) => Math.hypot(a.x - b.x, a.y - b.y);
export const between = (a: Point, b: Point, share = 0.5): Point => ({
  x: a.x + (b.x - a.x) * share,
  y: a.y + (b.y - a.y) * share,
});

/** Eyes and lips as the mesh draws them. */
export function outlinedFeatures(face: FaceGeom, grid: Size): Feature[] {
  const eyes = EYES.map((indices) => meshPoints(face, grid, indices));
  const lips = meshPoints(face, grid, LIPS);
  const eyeWidth = Math.max(...eyes.map((eye) => distance(eye[0], eye[8])));
  return [...eyes, lips].map((path) => ({ path, closed: true, reach: 0.15 * eyeWidth }));
}

/** The same and the brows from the detector's five points: all that is known of a face in profile. */
export function featuresOfBox({ landmarks }: FaceBox, { width, height }: Size): Feature[] {
  if (!landmarks) return [];
  const place = ({ x, y }: Point): Point => ({ x: x * width, y: y * height });
  const [right, left, nose, mouthRight, mouthLeft] = [
    landmarks.rightEye,
    landmarks.leftEye,
    landmarks.noseTip,
    landmarks.mouthRight,
    landmarks.mouthLeft,
  ].map(place);
  const [eyes, mouth] = [between(right, left), between(mouthRight, mouthLeft)];
  // From the side the eyes lie close together, from above they are close to the mouth.
  const unit = Math.max(distance(right, left), distance(eyes, mouth));
  const up = { x: (eyes.x - mouth.x) / unit, y: (eyes.y - mouth.y) / unit };
  const brow = ({ x, y }: Point) => ({ x: x + 0.33 * unit * up.x, y: y + 0.33 * unit * up.y });
  return [
    ...[right, left].flatMap((eye) => [
      { path: [eye], reach: 0.45 * unit, core: 0.15 * unit },
      { path: [brow(eye)], reach: 0.35 * unit },
    ]),
    { path: [nose], reach: 0.15 * unit },
    { path: [mouthRight, mouthLeft], reach: 0.35 * unit, core: 0.1 * unit },
  ];
}

/** Those that no mesh stands for. */
export const boxesWithoutMesh = (boxes: readonly FaceBox[], faces: readonly FaceGeom[]): FaceBox[] =>
  boxes.filter(({ left, top, right, bottom }) => {
    const centre = { x: (left + right) / 2, y: (top + bottom) / 2 };
    return !faces
      .map(faceLandmarkBounds)
      .some(({ x0, y0, x1, y1 }) => x0 < centre.x && centre.x < x1 && y0 < centre.y && centre.y < y1);
  });

/** Lowers each cell of the mask to 0 at the features, rising to what it was within their reach. */
export function keepOff(mask: Float32Array, { width, height }: Size, features: readonly Feature[]) {
  for (const { path, closed, reach, core = 0 } of features) {
    const area = around(path, reach, { left: 0, top: 0, right: width, bottom: height });
    const columns = Math.max(0, area.right - area.left);
    /** Squared; each piece of the path is felt only by the cells around it. */
    const away = new Float64Array(columns * Math.max(0, area.bottom - area.top)).fill(reach * reach);
    path.forEach((from, index) =>
      measureFrom(from, path[index + 1] ?? (closed ? path[0] : from), reach, away, area),
    );
    if (closed) fillWithin(path, away, area);
    for (let at = 0; at < away.length; at++) {
      if (away[at] >= reach * reach) continue;
      const cell = (area.top + Math.floor(at / columns)) * width + area.left + (at % columns);
      mask[cell] *= smoothstep(core, reach, Math.sqrt(away[at]));
    }
  }
}

interface Area {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

function around(path: readonly Point[], reach: number, within: Area): Area {
  const [xs, ys] = [path.map(({ x }) => x), path.map(({ y }) => y)];
  return {
    left: Math.max(within.left, Math.floor(Math.min(...xs) - reach)),
    top: Math.max(within.top, Math.floor(Math.min(...ys) - reach)),
    right: Math.min(within.right, Math.ceil(Math.max(...xs) + reach)),
    bottom: Math.min(within.bottom, Math.ceil(Math.max(...ys) + reach)),
  };
}

function measureFrom(from: Point, to: Point, reach: number, away: Float64Array, area: Area) {
  const across = to.x - from.x;
  const down = to.y - from.y;
  const square = across * across + down * down || 1;
  const near = around([from, to], reach, area);
  for (let row = near.top; row < near.bottom; row++) {
    const y = row + 0.5 - from.y;
    const start = (row - area.top) * (area.right - area.left) - area.left;
    for (let column = near.left; column < near.right; column++) {
      const x = column + 0.5 - from.x;
      const share = clamp((x * across + y * down) / square, 0, 1);
      const [aside, below] = [x - share * across, y - share * down];
      away[start + column] = Math.min(away[start + column], aside * aside + below * below);
    }
  }
}

/** Row by row, between the places where the outline crosses it. */
function fillWithin(path: readonly Point[], away: Float64Array, { left, top, right, bottom }: Area) {
  for (let row = top; row < bottom; row++) {
    const y = row + 0.5;
    const crossings = path.flatMap((to, index) => {
      const from = path.at(index - 1)!;
      if (from.y <= y === to.y <= y) return [];
      return from.x + ((y - from.y) / (to.y - from.y)) * (to.x - from.x);
    });
    crossings.sort((a, b) => a - b);
    const start = (row - top) * (right - left) - left;
    for (let index = 0; index < crossings.length; index += 2) {
      const [first, end] = crossings
        .slice(index, index + 2)
        .map((x) => clamp(Math.ceil(x - 0.5), left, right));
      away.fill(0, start + first, start + end);
    }
  }
}
