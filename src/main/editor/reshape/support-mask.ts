import { smoothstep } from '#shared/ramps';
import type { Point } from '#shared/rect';

// How much of the bent picture shows where it is blended over the frame.

/** How far beyond the contour the support reaches, which has moved that far. */
export const sweptBandDilatePx = (travel: number, faceWidth: number): number =>
  Math.min(0.42 * faceWidth, 0.06 * faceWidth + 1.5 * travel);

export interface CoreEllipse {
  cx: number;
  cy: number;
  rx: number;
  ry: number;
}

export function ellipseIn(contour: readonly Point[]): CoreEllipse {
  const [xs, ys] = [contour.map(({ x }) => x), contour.map(({ y }) => y)];
  const [left, right, top, bottom] = [Math.min(...xs), Math.max(...xs), Math.min(...ys), Math.max(...ys)];
  return { cx: (left + right) / 2, cy: (top + bottom) / 2, rx: (right - left) / 2, ry: (bottom - top) / 2 };
}

/** All of it within the widened ellipse and a collar under the chin, and nothing some way beyond. */
export function warpSupportWeight(
  x: number,
  y: number,
  { cx, cy, rx, ry }: CoreEllipse,
  { dilatePx }: { dilatePx: number },
): number {
  const reach = 0.4 * dilatePx;
  const down = (y > cy ? 1.35 : 1) * ry + reach;
  return 1 - smoothstep(1, 1.45, Math.hypot((x - cx) / (rx + reach), (y - cy) / down));
}

/** Half-blended places show both pictures: there are to be few, but an edge stays soft. */
export const hardenCompositeWeight = (weight: number): number => weight ** 0.7;
