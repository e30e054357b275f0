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
  for (const feature of features) {
    const { path, reach, core = 0 } = feature;
    const [xs, ys] = [path.map(({ x }) => x), path.map(({ y }) => y)];
    const first = (places: number[]) => Math.max(0, Math.floor(Math.min(...places) - reach));
    const last = (places: number[], size: number) => Math.min(size, Math.ceil(Math.max(...places) + reach));
    for (let row = first(ys); row < last(ys, height); row++) {
      for (let column = first(xs); column < last(xs, width); column++) {
        const cell = row * width + column;
        if (mask[cell] === 0) continue;
        const away = distanceTo(feature, column + 0.5, row + 0.5);
        if (away < reach) mask[cell] *= smoothstep(core, reach, away);
      }
    }
  }
}

// Both are asked for each cell around a face, on the event loop: they make no objects.

function distanceTo({ path, closed }: Feature, x: number, y: number): number {
  if (closed && isWithin(path, x, y)) return 0;
  let least = Infinity;
  for (let index = 0; index < path.length; index++) {
    const from = path[index];
    const to = path[index + 1] ?? (closed ? path[0] : from);
    const across = to.x - from.x;
    const down = to.y - from.y;
    const along = ((x - from.x) * across + (y - from.y) * down) / (across * across + down * down || 1);
    const share = clamp(along, 0, 1);
    const aside = x - from.x - share * across;
    const below = y - from.y - share * down;
    least = Math.min(least, aside * aside + below * below);
  }
  return Math.sqrt(least);
}

function isWithin(path: readonly Point[], x: number, y: number): boolean {
  let inside = false;
  let from = path[path.length - 1];
  for (const to of path) {
    if (from.y <= y !== to.y <= y && x < from.x + ((y - from.y) / (to.y - from.y)) * (to.x - from.x))
      inside = !inside;
    from = to;
  }
  return inside;
}
