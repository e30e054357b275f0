import { clamp } from './clamp';

/** From 0 at one edge to 1 at the other, and the same beyond them. */
export const ramp = (from: number, to: number, value: number): number =>
  clamp((value - from) / (to - from), 0, 1);

/** The same without a bend at its ends; a hard step where the edges meet. */
export function smoothstep(edge0: number, edge1: number, x: number): number {
  if (edge1 <= edge0) return x < edge0 ? 0 : 1;
  const t = ramp(edge0, edge1, x);
  return t * t * (3 - 2 * t);
}
