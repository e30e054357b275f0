import type { MattePlane } from '#shared/matte-types';
import { planeValueAt } from '#shared/plane-value';
import type { Point } from '#shared/rect';

/**
 * What a stage has done to the shapes in the picture: what now lies at a place, lay at the place answered. Both are
 * fractions of the whole photo. It may squeeze, stretch and move, but never fold. A stage that answers the same
 * function again, as long as nothing has moved, spares all that follows from it.
 */
export type Warp = (place: Point) => Point;

/** Takes what was found in the photo to where it lies in the picture by now, in fractions of the whole photo still. */
export interface Carry {
  plane(plane: MattePlane): MattePlane;
  /** Each point's x and y are the first of `stride` numbers; the others stay. */
  points(points: Float32Array, stride?: number): Float32Array;
}

/** As long as no stage has bent the picture. */
export const AS_FOUND: Carry = { plane: (plane) => plane, points: (points) => points };

export function carryFurther({ plane, points }: Carry, warp: Warp): Carry {
  return {
    plane: (found) => warpedPlane(plane(found), warp),
    points: (found, stride = 2) => warpedPoints(points(found, stride), stride, warp),
  };
}

const warped = new WeakMap<Warp, WeakMap<Float32Array, Float32Array>>();

function warpedPlane({ data, width, height }: MattePlane, warp: Warp): MattePlane {
  let known = warped.get(warp);
  if (!known) warped.set(warp, (known = new WeakMap()));
  let moved = known.get(data);
  if (!moved) {
    moved = new Float32Array(data.length);
    for (let row = 0, at = 0; row < height; row++) {
      for (let column = 0; column < width; column++, at++) {
        const { x, y } = warp({ x: (column + 0.5) / width, y: (row + 0.5) / height });
        moved[at] = planeValueAt({ data, width, height }, x, y);
      }
    }
    known.set(data, moved);
  }
  return { data: moved, width, height };
}

/** A thousandth of a pixel of the largest photos. */
const CLOSE = 1e-7;
const MAX_STEPS = 50;

/** The warp tells where a place comes from. Where a point goes to is found step by step. */
function warpedPoints(points: Float32Array, stride: number, warp: Warp): Float32Array {
  const moved = points.slice();
  for (let at = 0; at < points.length; at += stride) {
    const target = { x: points[at], y: points[at + 1] };
    const place = { ...target };
    for (let step = 0; step < MAX_STEPS; step++) {
      const from = warp(place);
      const [x, y] = [target.x - from.x, target.y - from.y];
      place.x += x;
      place.y += y;
      if (Math.abs(x) + Math.abs(y) < CLOSE) break;
    }
    moved.set([place.x, place.y], at);
  }
  return moved;
}
