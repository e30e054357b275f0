import type { Rotation } from '#shared/editor-types';
import type { NormRect } from '#shared/face-geom';
import type { MattePlane } from '#shared/matte-types';
import { turnPoint } from '#shared/turned-place';

// People are looked for in the photo as it is turned, and kept on the photo as it was taken.

export function turnRect({ left, top, right, bottom }: NormRect, turn: Rotation): NormRect {
  const a = turnPoint({ x: left, y: top }, turn);
  const b = turnPoint({ x: right, y: bottom }, turn);
  return {
    left: Math.min(a.x, b.x),
    top: Math.min(a.y, b.y),
    right: Math.max(a.x, b.x),
    bottom: Math.max(a.y, b.y),
  };
}

/** Points in a row, each of so many values, the first two its place. */
export function turnPoints(points: Float32Array, turn: Rotation, stride = 2): Float32Array {
  const turned = points.slice();
  for (let index = 0; index < points.length; index += stride) {
    const { x, y } = turnPoint({ x: points[index], y: points[index + 1] }, turn);
    turned[index] = x;
    turned[index + 1] = y;
  }
  return turned;
}

export function turnPlane(plane: MattePlane, turn: Rotation): MattePlane {
  if (turn === 0) return plane;
  const [width, height] = turn === 180 ? [plane.width, plane.height] : [plane.height, plane.width];
  const data = new Float32Array(plane.data.length);
  for (let y = 0; y < plane.height; y++)
    for (let x = 0; x < plane.width; x++) {
      const place = turnPoint({ x: (x + 0.5) / plane.width, y: (y + 0.5) / plane.height }, turn);
      data[Math.floor(place.y * height) * width + Math.floor(place.x * width)] =
        plane.data[y * plane.width + x];
    }
  return { data, width, height };
}
