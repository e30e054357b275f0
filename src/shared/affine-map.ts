import type { Point, Rect, Size } from './rect';

/** Sends (x, y) to (a·x + c·y + e, b·x + d·y + f): the record that a 2D canvas's `setTransform` takes. */
export interface AffineMap {
  a: number;
  b: number;
  c: number;
  d: number;
  e: number;
  f: number;
}

export function scaling(from: Size, to: Size): AffineMap {
  return { a: to.width / from.width, b: 0, c: 0, d: to.height / from.height, e: 0, f: 0 };
}

/** From a tile's pixels to those of the frame in which its corner lies at (x, y). */
export function translation(x: number, y: number): AffineMap {
  return { a: 1, b: 0, c: 0, d: 1, e: x, f: y };
}

/** One map for all, applied in the order given. */
export function compose(...maps: AffineMap[]): AffineMap {
  return maps.reduce((first, next) => ({
    a: next.a * first.a + next.c * first.b,
    b: next.b * first.a + next.d * first.b,
    c: next.a * first.c + next.c * first.d,
    d: next.b * first.c + next.d * first.d,
    e: next.a * first.e + next.c * first.f + next.e,
    f: next.b * first.e + next.d * first.f + next.f,
  }));
}

export function invert({ a, b, c, d, e, f }: AffineMap): AffineMap {
  const area = a * d - b * c;
  return {
    a: d / area,
    b: -b / area,
    c: -c / area,
    d: a / area,
    e: (c * f - d * e) / area,
    f: (b * e - a * f) / area,
  };
}

export function mapPoint({ a, b, c, d, e, f }: AffineMap, { x, y }: Point): Point {
  return { x: a * x + c * y + e, y: b * x + d * y + f };
}

/** The upright box around the mapped rectangle. */
export function mapRect(map: AffineMap, { x, y, width, height }: Rect): Rect {
  const centre = mapPoint(map, { x: x + width / 2, y: y + height / 2 });
  const across = Math.abs(map.a) * width + Math.abs(map.c) * height;
  const down = Math.abs(map.b) * width + Math.abs(map.d) * height;
  return { x: centre.x - across / 2, y: centre.y - down / 2, width: across, height: down };
}
