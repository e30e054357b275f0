import type { Point } from '#shared/rect';

export interface GateBand {
  /** How far beyond the contours the warp reaches. */
  width: number;
  /** How much farther it reaches downward, where the neck follows the jaw. */
  neckExtend: number;
}

/**
 * How much of the warp a place takes: all of it inside any of the contours (that before the warp and that after it),
 * then less and less over the band outside, and nothing beyond. It is flat by the contour, or the moved edge would
 * fall behind.
 */
export function buildTopologyWarpGate(
  contours: readonly (readonly Point[])[],
  { width, neckExtend }: GateBand,
) {
  const rings = contours.map(ringOf);
  return (x: number, y: number): number => {
    let least = Infinity;
    for (const ring of rings) {
      const away = distanceSquare(ring, x, y, width, neckExtend);
      if (away === 0) return 1;
      least = Math.min(least, away);
    }
    return least >= 1 ? 0 : (1 - least) ** 4;
  };
}

/** For each side its start, its way, and one over the square of its length. */
const ringOf = (points: readonly Point[]): Float64Array =>
  Float64Array.from(
    points.flatMap(({ x, y }, i) => {
      const next = points[(i + 1) % points.length];
      const [wayX, wayY] = [next.x - x, next.y - y];
      return [x, y, wayX, wayY, 1 / Math.max(wayX * wayX + wayY * wayY, 1e-12)];
    }),
  );

/** To the ring's nearest point, in widths of the band; 0 inside. */
function distanceSquare(ring: Float64Array, x: number, y: number, width: number, neckExtend: number): number {
  let inside = false;
  let least = Infinity;
  let nearX = 0;
  let nearY = 0;
  for (let i = 0; i < ring.length; i += 5) {
    const px = x - ring[i];
    const py = y - ring[i + 1];
    const wayX = ring[i + 2];
    const wayY = ring[i + 3];
    if (py < 0 !== py - wayY < 0 && px < (py / wayY) * wayX) inside = !inside;
    const share = Math.min(1, Math.max(0, (px * wayX + py * wayY) * ring[i + 4]));
    const awayX = px - share * wayX;
    const awayY = py - share * wayY;
    const square = awayX * awayX + awayY * awayY;
    if (square < least) [least, nearX, nearY] = [square, awayX, awayY];
  }
  if (inside) return 0;
  const across = nearX / width;
  const down = nearY / (nearY > 0 ? width * neckExtend : width);
  return across * across + down * down;
}
