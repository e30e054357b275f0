import { FACE_OVAL, faceLandmarkCount, type FaceGeom } from '#shared/face-geom';
import type { MattePlane } from '#shared/matte-types';
import { planeValueAt } from '#shared/plane-value';
import { smoothstep } from '#shared/ramps';
import type { Point, Size } from '#shared/rect';
import { boxBlur, boxBlurMasked } from './backdrop';
import { BETWEEN_LIPS, LIPS, meshPoints } from './findings/face-features';
import { EYES } from './reshape/operator-roles';

type Faces = readonly FaceGeom[];

export function buildFaceOvalMask(faces: Faces, width: number, height: number): Float32Array {
  const mask = new Float32Array(width * height);
  for (const face of faces) fillPolygon(mask, width, height, meshPoints(face, { width, height }, FACE_OVAL));
  return mask;
}

/** Of an open mouth, not the teeth. */
export const buildLipsMask = (faces: Faces, width: number, height: number): Float32Array | null =>
  buildMouthMask(faces, width, height, BETWEEN_LIPS);

function buildMouthMask(
  faces: Faces,
  width: number,
  height: number,
  opening?: readonly number[],
): Float32Array | null {
  if (faces.length === 0) return null;
  const mask = new Float32Array(width * height);
  for (const face of faces) {
    const ring = (indices: readonly number[]) => rounded(meshPoints(face, { width, height }, indices));
    addShape(mask, { width, height }, { outline: ring(LIPS), without: opening && ring(opening) });
  }
  return mask;
}

/** As far as the lids are open. */
export function buildIrisMask(faces: Faces, width: number, height: number): Float32Array | null {
  const withIrises = faces.filter((face) => faceLandmarkCount(face) > EYES[1].iris[4]);
  if (withIrises.length === 0) return null;
  const mask = new Float32Array(width * height);
  for (const face of withIrises) {
    for (const { iris, lids } of EYES) {
      const [centre, ...rim] = meshPoints(face, { width, height }, iris);
      const radius = rim.reduce((sum, { x, y }) => sum + Math.hypot(x - centre.x, y - centre.y), 0) / 4;
      const within = rounded(meshPoints(face, { width, height }, lids));
      addShape(mask, { width, height }, { outline: circle(centre, radius), within });
    }
  }
  return mask;
}

const CORNERS = 24;

const circle = ({ x, y }: Point, radius: number): Point[] =>
  Array.from({ length: CORNERS }, (_, corner) => {
    const angle = (2 * Math.PI * corner) / CORNERS;
    return { x: x + radius * Math.cos(angle), y: y + radius * Math.sin(angle) };
  });

/** Points put in between two of the mesh. */
const BETWEEN = 4;

/** A closed curve through the points: the straight lines between them would show. */
function rounded(points: readonly Point[]): Point[] {
  const point = (index: number) => points[(index + points.length) % points.length];
  return points.flatMap((_, index) => {
    const [before, from, to, after] = [-1, 0, 1, 2].map((step) => point(index + step));
    return Array.from({ length: BETWEEN }, (_, step) => {
      const t = step / BETWEEN;
      const along = (axis: 'x' | 'y') => {
        const [a, b, c, d] = [before[axis], from[axis], to[axis], after[axis]];
        return b + (t * (c - a + t * (2 * a - 5 * b + 4 * c - d + t * (3 * (b - c) + d - a)))) / 2;
      };
      return { x: along('x'), y: along('y') };
    });
  });
}

interface Shape {
  outline: readonly Point[];
  within?: readonly Point[];
  without?: readonly Point[];
}

/** Of a shape's width. */
const SOFT_EDGE = 0.015;

/** Its edge is soft, as those in a face are. */
function addShape(mask: Float32Array, { width, height }: Size, { outline, within, without }: Shape) {
  const [columns, rows] = [outline.map(({ x }) => x), outline.map(({ y }) => y)];
  const [first, last] = [
    { x: Math.min(...columns), y: Math.min(...rows) },
    { x: Math.max(...columns), y: Math.max(...rows) },
  ];
  const deviation = SOFT_EDGE * Math.hypot(last.x - first.x, last.y - first.y);
  const margin = Math.ceil(3 * deviation);
  const [left, top] = [Math.floor(first.x) - margin, Math.floor(first.y) - margin];
  const [across, down] = [Math.ceil(last.x) + margin - left, Math.ceil(last.y) + margin - top];
  const filled = (path: readonly Point[]) => {
    const cells = new Float64Array(across * down);
    const moved = path.map(({ x, y }) => ({ x: x - left, y: y - top }));
    fillPolygon(cells, across, down, moved);
    return cells;
  };
  const shape = filled(outline);
  if (within) filled(within).forEach((share, at) => (shape[at] *= share));
  if (without) filled(without).forEach((share, at) => (shape[at] *= 1 - share));
  boxBlur(shape, across, down, deviation);
  for (let row = Math.max(0, -top); row < Math.min(down, height - top); row++) {
    for (let column = Math.max(0, -left); column < Math.min(across, width - left); column++) {
      const at = (top + row) * width + left + column;
      mask[at] = Math.max(mask[at], shape[row * across + column]);
    }
  }
}

/** How far above the eyes the forehead's skin counts in full, and where it ends at the latest: 1 is the last landmark. */
const FOREHEAD = { full: 1.3, end: 1.7 };

/** The landmarks end below the hair, and a high forehead goes on: the mask must not stop on bare skin. */
function addForeheads(mask: Float32Array, faces: Faces, width: number, height: number) {
  for (const face of faces) {
    const [left, right, top] = meshPoints(face, { width, height }, [234, 454, 10]);
    const middle = { x: (left.x + right.x) / 2, y: (left.y + right.y) / 2 };
    const across = { x: right.x - middle.x, y: right.y - middle.y };
    const up = { x: top.x - middle.x, y: top.y - middle.y };
    const area = across.x * up.y - across.y * up.x;
    if (area === 0) continue;
    const reach = FOREHEAD.end * Math.hypot(up.x, up.y) + Math.hypot(across.x, across.y);
    const lastRow = Math.min(height, middle.y + reach);
    const lastColumn = Math.min(width, middle.x + reach);
    for (let row = Math.max(0, Math.floor(middle.y - reach)); row < lastRow; row++) {
      for (let column = Math.max(0, Math.floor(middle.x - reach)); column < lastColumn; column++) {
        const at = row * width + column;
        if (mask[at] === 1) continue;
        const [x, y] = [column + 0.5 - middle.x, row + 0.5 - middle.y];
        const above = (across.x * y - across.y * x) / area;
        // Above the ears, and on a head that is turned, the temples lie beyond the landmarks.
        const aside = (x * up.y - y * up.x) / area / (1 + 0.35 * smoothstep(0.2, 0.7, above));
        if (above <= 0 || aside ** 2 >= 1) continue;
        // As high as an arch over the whole face.
        const arch = above / Math.sqrt(1 - aside ** 2);
        mask[at] = Math.max(mask[at], 1 - smoothstep(FOREHEAD.full, FOREHEAD.end, arch));
      }
    }
  }
}

/** Along a face: more would show nothing of so soft an edge. */
const FACE_CELLS = 48;
/** In cells. */
const FADE = 1.5;

/** Where skin goes on beside the face, at ears and neck, the mask's edge would show. Beside all else it stays. */
function fadeOverSkin(mask: Float32Array, { width, height }: Size, face: FaceGeom, skin: MattePlane) {
  const oval = meshPoints(face, { width, height }, FACE_OVAL);
  const [columns, rows] = [oval.map(({ x }) => x), oval.map(({ y }) => y)];
  const [left, top] = [Math.min(...columns), Math.min(...rows)];
  const size = Math.max(Math.max(...columns) - left, Math.max(...rows) - top);
  const cell = Math.max(1, Math.ceil(size / FACE_CELLS));
  const margin = size / 8;
  const first = { x: Math.max(0, Math.floor(left - margin)), y: Math.max(0, Math.floor(top - margin)) };
  const across = Math.floor((Math.min(width, left + size + margin) - first.x) / cell);
  const down = Math.floor((Math.min(height, top + size + margin) - first.y) / cell);
  if (across < 2 || down < 2) return;
  const [shape, bare] = [new Float32Array(across * down), new Float32Array(across * down)];
  for (let row = 0, at = 0; row < down; row++) {
    for (let column = 0; column < across; column++, at++) {
      const [x, y] = [first.x + (column + 0.5) * cell, first.y + (row + 0.5) * cell];
      shape[at] = mask[Math.floor(y) * width + Math.floor(x)];
      bare[at] = planeValueAt(skin, x / width, y / height);
    }
  }
  const soft = boxBlurMasked(shape, bare, across, down, FADE);
  // Between the centres of four cells. Most of them lie wholly within the face or beside it.
  for (let row = 0; row < down - 1; row++) {
    for (let column = 0; column < across - 1; column++) {
      const at = row * across + column;
      const [a, b, c, d] = [soft[at], soft[at + 1], soft[at + across], soft[at + across + 1]];
      if (Math.min(a, b, c, d) > 0.999 || Math.max(a, b, c, d) < 0.001) continue;
      const [fromX, fromY] = [first.x, first.y].map((start, axis) =>
        Math.floor(start + ((axis ? row : column) + 0.5) * cell),
      );
      for (let y = 0; y < cell; y++) {
        const lower = (y + 0.5) / cell;
        const [before, after] = [a + (c - a) * lower, b + (d - b) * lower];
        for (let x = 0, to = (fromY + y) * width + fromX; x < cell; x++, to++)
          mask[to] = before + (after - before) * ((x + 0.5) / cell);
      }
    }
  }
}

/** The skin of the faces up to the hair, without the mouths. */
export function buildFaceSkinMask(
  faces: Faces,
  width: number,
  height: number,
  skin: MattePlane,
): Float32Array | null {
  const mouths = buildMouthMask(faces, width, height);
  if (!mouths) return null;
  const mask = buildFaceOvalMask(faces, width, height);
  addForeheads(mask, faces, width, height);
  for (const face of faces) fadeOverSkin(mask, { width, height }, face, skin);
  for (let row = 0, at = 0; row < height; row++) {
    for (let column = 0; column < width; column++, at++) {
      if (mask[at] === 0) continue;
      const bare = planeValueAt(skin, (column + 0.5) / width, (row + 0.5) / height);
      mask[at] = Math.min(mask[at], bare) * (1 - mouths[at]);
    }
  }
  return mask;
}

/** Lines of a pixel's height that are looked at. */
const LINES = 4;

/** Adds a shape; the pixels on its edge get their share. */
function fillPolygon(
  mask: Float32Array | Float64Array,
  width: number,
  height: number,
  corners: readonly Point[],
) {
  const rows = corners.map(({ y }) => y);
  const top = Math.max(0, Math.floor(Math.min(...rows)));
  const bottom = Math.min(height, Math.ceil(Math.max(...rows)));
  const covered = new Float32Array(width);
  for (let row = top; row < bottom; row++) {
    covered.fill(0);
    for (let line = 0; line < LINES; line++) {
      const y = row + (line + 0.5) / LINES;
      const crossings: number[] = [];
      let from = corners[corners.length - 1];
      for (const to of corners) {
        if (from.y <= y !== to.y <= y)
          crossings.push(from.x + ((y - from.y) / (to.y - from.y)) * (to.x - from.x));
        from = to;
      }
      crossings.sort((a, b) => a - b);
      for (let pair = 0; pair + 1 < crossings.length; pair += 2)
        addSpan(covered, Math.max(0, crossings[pair]), Math.min(width, crossings[pair + 1]));
    }
    for (let column = 0, at = row * width; column < width; column++, at++)
      mask[at] = Math.max(mask[at], covered[column]);
  }
}

function addSpan(covered: Float32Array, from: number, to: number) {
  for (let column = Math.floor(from); column < to; column++)
    covered[column] += (Math.min(to, column + 1) - Math.max(from, column)) / LINES;
}
