import type { Rotation } from '#shared/editor-types';
import {
  faceLandmarkBounds,
  faceLandmarkX,
  faceLandmarkY,
  largestFaceIndex,
  type FaceGeom,
} from '#shared/face-geom';
import type { Size } from '#shared/rect';

// Tags and sliders hang on a face's number, so that those known before a look must be told from new ones.

const FOREHEAD = 10;
const CHIN = 152;

/** Which way its forehead lies in the photo, as the clockwise turn that brings it up; null for one without a mesh. */
function turnOf(face: FaceGeom, { width, height }: Size): Rotation | null {
  if (face.landmarks.length <= 2 * CHIN) return null;
  const across = (faceLandmarkX(face, FOREHEAD) - faceLandmarkX(face, CHIN)) * width;
  const up = (faceLandmarkY(face, CHIN) - faceLandmarkY(face, FOREHEAD)) * height;
  if (Math.abs(across) <= Math.abs(up)) return up < 0 ? 180 : 0;
  return across > 0 ? 270 : 90;
}

/** The turn that brings people upright, by the largest face; null where none tells. */
export function turnToFaces(faces: readonly FaceGeom[], photo: Size): Rotation | null {
  const largest = faces[largestFaceIndex(faces)];
  return largest ? turnOf(largest, photo) : null;
}

/** How the photo was turned when the model saw them, of those that were found in this run. */
const seenAt = new WeakMap<FaceGeom, Rotation>();

export function noteSeen(faces: readonly FaceGeom[], turn: Rotation) {
  for (const face of faces) seenAt.set(face, turn);
}

const standsAt = (face: FaceGeom, photo: Size, turn: Rotation) => (turnOf(face, photo) ?? turn) === turn;
const wasSeenUpright = (face: FaceGeom, photo: Size) =>
  seenAt.has(face) && standsAt(face, photo, seenAt.get(face)!);

/**
 * Found while it lay, a face may be half as wide as the real one, or in a tree. Of one from an earlier run, its own axis
 * tells.
 */
export function isDoubtful(face: FaceGeom, photo: Size, turn: Rotation): boolean {
  const seen = seenAt.get(face);
  if (seen === undefined) return !standsAt(face, photo, turn);
  return seen !== turn && !standsAt(face, photo, seen);
}

export interface NumberedFaces {
  /** Each by its number from now on. */
  faces: FaceGeom[];
  /** The numbers of those that are no more, as they were. Those behind them have moved up. */
  gone: readonly number[];
  /** The numbers, as they were, whose face was another one, or misread. */
  misread: readonly number[];
}

/**
 * A face that was known keeps its number, also when it isn't found again, unless that is doubtful and nothing hangs on
 * it. Only when none of them is there any more is it another picture.
 */
export function keepFaceNumbers(
  found: readonly FaceGeom[],
  known: readonly FaceGeom[],
  photo: Size,
  turn: Rotation,
  isHeld: (index: number) => boolean = () => false,
): NumberedFaces {
  const fresh = [...found];
  const again = known.map((face) => {
    const index = fresh.findIndex((other) => isInPlaceOf(face, other));
    return index < 0 ? null : fresh.splice(index, 1)[0];
  });
  const numbers = [...known.keys()];
  const doubtful = numbers.filter((index) => isDoubtful(known[index], photo, turn));
  if (fresh.length === found.length && fresh.length > 0 && doubtful.length === 0)
    return { faces: fresh, gone: [], misread: numbers };

  const gone = doubtful.filter((index) => !again[index] && !isHeld(index));
  const kept = known.map((face, index) => {
    const other = again[index];
    return other && (wasSeenUpright(other, photo) || !wasSeenUpright(face, photo)) ? other : face;
  });
  return {
    faces: [...kept.filter((_, index) => !gone.includes(index)), ...fresh],
    gone,
    misread: doubtful.filter((index) => again[index]),
  };
}

/** By outlines alone: of a face that lay on its side before a turn, the chin was taken to be elsewhere. */
function isInPlaceOf(a: FaceGeom, b: FaceGeom): boolean {
  const [p, q] = [a, b].map(faceLandmarkBounds);
  const isNear = (from: 'x0' | 'y0', to: 'x1' | 'y1') =>
    Math.abs(p[from] + p[to] - q[from] - q[to]) < Math.max(p[to] - p[from], q[to] - q[from]);
  return isNear('x0', 'x1') && isNear('y0', 'y1');
}
