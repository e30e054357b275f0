import { clamp } from './clamp';

/** One face on the unedited preview, normalised to it (x right, y down); values may lie outside 0..1. */
export interface FaceGeom {
  /** Middle of the landmarks' x span. */
  centerX: number;
  /** The chin point's y, clamped into 0..1. */
  chinY: number;
  /** Width of the landmarks' x span, at least 0.001. */
  width: number;
  /** (x, y) pairs in the face mesh's order; below 468 pairs the pixel stages skip the face. */
  landmarks: Float32Array;
}

/** Normalised to the image: 0 and 1 are its edges. */
export interface NormRect {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

export interface FaceLandmarkBounds {
  x0: number;
  y0: number;
  x1: number;
  y1: number;
}

/** The landmarks round a face, in order. */
export const FACE_OVAL = [
  10, 338, 297, 332, 284, 251, 389, 356, 454, 323, 361, 288, 397, 365, 379, 378, 400, 377, 152, 148, 176, 149,
  150, 136, 172, 58, 132, 93, 234, 127, 162, 21, 54, 103, 67, 109,
] as const;

export const faceLandmarkCount = (face: FaceGeom): number => face.landmarks.length >> 1;
export const faceLandmarkX = (face: FaceGeom, index: number): number => face.landmarks[2 * index] ?? 0;
export const faceLandmarkY = (face: FaceGeom, index: number): number => face.landmarks[2 * index + 1] ?? 0;

/** Within the image. */
export function faceLandmarkBounds(face: FaceGeom): FaceLandmarkBounds {
  const count = faceLandmarkCount(face);
  if (count === 0) {
    const half = Math.max(face.width, 0.05) / 2;
    return {
      x0: Math.max(0, face.centerX - half),
      y0: Math.max(0, face.chinY - 1.35 * face.width),
      x1: Math.min(1, face.centerX + half),
      y1: Math.min(1, face.chinY),
    };
  }
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity];
  for (let index = 0; index < count; index++) {
    const x = faceLandmarkX(face, index);
    const y = faceLandmarkY(face, index);
    left = Math.min(left, x);
    top = Math.min(top, y);
    right = Math.max(right, x);
    bottom = Math.max(bottom, y);
  }
  return { x0: clamp(left, 0, 1), y0: clamp(top, 0, 1), x1: clamp(right, 0, 1), y1: clamp(bottom, 0, 1) };
}

/** The face at the point: the smallest box around it, else the nearest box; -1 without faces. */
export function hitTestFaceIndex(faces: readonly FaceGeom[], nx: number, ny: number): number {
  const boxes = faces.map(faceLandmarkBounds);
  const hit = firstLeast(boxes, (box) => {
    const inside = nx >= box.x0 && nx <= box.x1 && ny >= box.y0 && ny <= box.y1;
    return inside ? Math.max(boxArea(box), 0.000001) : Infinity;
  });
  if (hit >= 0) return hit;
  return firstLeast(boxes, (box) => Math.hypot((box.x0 + box.x1) / 2 - nx, (box.y0 + box.y1) / 2 - ny));
}

/** 0 without faces as well. */
export function largestFaceIndex(faces: readonly FaceGeom[]): number {
  return Math.max(
    0,
    firstLeast(faces, (face) => -boxArea(faceLandmarkBounds(face))),
  );
}

const boxArea = ({ x0, y0, x1, y1 }: FaceLandmarkBounds) => Math.max(0, x1 - x0) * Math.max(0, y1 - y0);

function firstLeast<Item>(items: readonly Item[], cost: (item: Item) => number): number {
  let found = -1;
  let least = Infinity;
  items.forEach((item, index) => {
    const itemCost = cost(item);
    if (itemCost < least) [found, least] = [index, itemCost];
  });
  return found;
}
