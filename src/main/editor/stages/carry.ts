import { clamp } from '#shared/clamp';
import type { LightCorrection } from '#shared/light-correction';
import type { MattePlane } from '#shared/matte-types';
import { planeValueAt } from '#shared/plane-value';
import type { NormRect } from '#shared/face-geom';
import type { Point, Size } from '#shared/rect';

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
  correction(correction: LightCorrection): LightCorrection;
}

/** As long as no stage has bent the picture. */
export const AS_FOUND: Carry = {
  plane: (plane) => plane,
  points: (points) => points,
  correction: (correction) => correction,
};

const further = new WeakMap<Carry, WeakMap<Warp, Carry>>();

/** The same answer for the same warp: what is made of what was carried is kept by it. */
export function carryFurther(carry: Carry, warp: Warp): Carry {
  let known = further.get(carry);
  if (!known) further.set(carry, (known = new WeakMap()));
  let moved = known.get(warp);
  if (!moved) {
    const { plane, points, correction } = carry;
    moved = {
      plane: (found) => warpedPlane(plane(found), warp),
      points: (found, stride = 2) => warpedPoints(points(found, stride), stride, warp),
      correction: (found) => warpedCorrection(correction(found), warp),
    };
    known.set(warp, moved);
  }
  return moved;
}

interface Moved {
  /** How far from each place lies what it shows, x and y for each node of a lattice over the photo. */
  offsets: Float32Array;
  /** What was carried already, by its values. */
  carried: WeakMap<object, Float32Array | Int8Array>;
}
const moves = new WeakMap<Warp, Moved>();

/** Nodes to a side: as fine as the fields by which stages bend the picture. */
const LATTICE = 257;

/** Asked for each cell of a large plane, a warp would hold up the event loop. */
function moveOf(warp: Warp): Moved {
  let moved = moves.get(warp);
  if (!moved) {
    const offsets = new Float32Array(2 * LATTICE * LATTICE);
    for (let row = 0, at = 0; row < LATTICE; row++) {
      for (let column = 0; column < LATTICE; column++, at += 2) {
        const place = { x: column / (LATTICE - 1), y: row / (LATTICE - 1) };
        const from = warp(place);
        offsets[at] = from.x - place.x;
        offsets[at + 1] = from.y - place.y;
      }
    }
    moves.set(warp, (moved = { offsets, carried: new WeakMap() }));
  }
  return moved;
}

/** Calls `move` for each cell that shows another place, with that place in fractions of the photo. */
function eachMovedCell(
  { offsets }: Moved,
  { width, height, left = 0, top = 0, right = 1, bottom = 1 }: Size & Partial<NormRect>,
  move: (cell: number, x: number, y: number) => void,
) {
  /** The lattice at the height of one row of cells. */
  const line = new Float64Array(2 * LATTICE);
  for (let row = 0; row < height; row++) {
    const y = top + ((row + 0.5) / height) * (bottom - top);
    const v = y * (LATTICE - 1);
    const above = Math.min(Math.floor(v), LATTICE - 2);
    let isStill = true;
    for (let i = 0, at = above * line.length; i < line.length; i++, at++) {
      line[i] = offsets[at] + (offsets[at + line.length] - offsets[at]) * (v - above);
      if (line[i]) isStill = false;
    }
    if (isStill) continue;
    for (let column = 0; column < width; column++) {
      const x = left + ((column + 0.5) / width) * (right - left);
      const u = x * (LATTICE - 1);
      const before = Math.min(Math.floor(u), LATTICE - 2);
      const i = 2 * before;
      const aside = line[i] + (line[i + 2] - line[i]) * (u - before);
      const down = line[i + 1] + (line[i + 3] - line[i + 1]) * (u - before);
      if (aside || down) move(row * width + column, x + aside, y + down);
    }
  }
}

function warpedPlane(plane: MattePlane, warp: Warp): MattePlane {
  const moved = moveOf(warp);
  let data = moved.carried.get(plane.data) as Float32Array | undefined;
  if (!data) {
    const carried = (data = plane.data.slice());
    eachMovedCell(moved, plane, (cell, x, y) => (carried[cell] = planeValueAt(plane, x, y)));
    moved.carried.set(plane.data, carried);
  }
  return { ...plane, data };
}

function warpedCorrection(correction: LightCorrection, warp: Warp): LightCorrection {
  const moved = moveOf(warp);
  const { data: found, width, height, area } = correction;
  let data = moved.carried.get(found) as Int8Array | undefined;
  if (!data) {
    const carried = (data = found.slice());
    const channels = found.length / (width * height);
    eachMovedCell(moved, { width, height, ...area }, (cell, x, y) => {
      const column = ((x - area.left) / (area.right - area.left)) * width - 0.5;
      const row = ((y - area.top) / (area.bottom - area.top)) * height - 0.5;
      const [before, above] = [Math.floor(column), Math.floor(row)];
      for (let c = 0; c < channels; c++) {
        const at = (right: number, down: number) =>
          found[
            channels * (clamp(above + down, 0, height - 1) * width + clamp(before + right, 0, width - 1)) + c
          ];
        const high = at(0, 0) + (at(1, 0) - at(0, 0)) * (column - before);
        const low = at(0, 1) + (at(1, 1) - at(0, 1)) * (column - before);
        carried[channels * cell + c] = Math.round(high + (low - high) * (row - above));
      }
    });
    moved.carried.set(found, carried);
  }
  return { ...correction, data };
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
