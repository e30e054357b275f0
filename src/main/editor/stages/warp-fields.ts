import { warpFrame, type WarpField } from '#pellux-native';
import { invert, mapPoint, mapRect } from '#shared/affine-map';
import { clamp } from '#shared/clamp';
import type { Point } from '#shared/rect';
import type { Warp } from './carry';
import type { RenderContext, StageFrame, StageResult } from './stage';

/**
 * What a stage answers that bends the picture by these fields. Whoever gives the same array as long as nothing moved
 * spares later stages their work.
 */
export async function bendFrame(
  { rgb, width, height }: StageFrame,
  fields: readonly WarpField[],
  { photoToBuffer, signal, background, takeSpare }: RenderContext,
): Promise<StageResult> {
  if (fields.length === 0) return {};
  const options = { photoToBuffer, signal, background, into: takeSpare?.(rgb) };
  return { rgb: await warpFrame(rgb, width, height, fields, options), warp: warpOf(fields) };
}

const warps = new WeakMap<readonly WarpField[], Warp>();

/** The same for places in the photo. A matte asks for each of its cells, most of which lie beside all faces. */
export function warpOf(fields: readonly WarpField[]): Warp {
  let warp = warps.get(fields);
  if (!warp) {
    const placed = fields.map((field) => ({ field, box: boxOf(field) }));
    warp = (place) => {
      let { x, y } = place;
      for (const { field, box } of placed) {
        if (place.x < box.x || place.y < box.y) continue;
        if (place.x > box.x + box.width || place.y > box.y + box.height) continue;
        const offset = offsetAt(field, place);
        x += offset.x;
        y += offset.y;
      }
      return { x, y };
    };
    warps.set(fields, warp);
  }
  return warp;
}

/** Where it bends anything, in fractions of the photo. */
export const boxOf = ({ photoToGrid, columns, rows }: WarpField) =>
  mapRect(invert(photoToGrid), { x: 0, y: 0, width: columns - 1, height: rows - 1 });

function offsetAt({ photoToGrid, columns, rows, offsets, blend }: WarpField, place: Point): Point {
  const { x, y } = mapPoint(photoToGrid, place);
  if (!(x >= 0 && y >= 0 && x <= columns - 1 && y <= rows - 1)) return { x: 0, y: 0 };
  const column = clamp(Math.floor(x), 0, columns - 2);
  const row = clamp(Math.floor(y), 0, rows - 2);
  const [s, t] = [x - column, y - row];
  const upper = 2 * (row * columns + column);
  const under = upper + 2 * columns;
  const between = (values: Float32Array, i: number) =>
    (values[upper + i] * (1 - s) + values[upper + i + 2] * s) * (1 - t) +
    (values[under + i] * (1 - s) + values[under + i + 2] * s) * t;
  // Where a layer shows only in part, things lie somewhere between.
  const shows = blend ? between(blend, 0) : 1;
  return { x: shows * between(offsets, 0), y: shows * between(offsets, 1) };
}
