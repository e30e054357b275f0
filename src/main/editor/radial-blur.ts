import { blurRadially, type RadialBlur } from '#pellux-native';
import type { RadialBlurMode } from '#shared/local-adjustment';
import type { Point } from '#shared/rect';

/** At full strength: a twentieth of a turn, and rays that end a third further out than they begin. */
const FULL_SPAN = { spin: 0.35, zoom: 0.3 } as const satisfies Record<RadialBlurMode, number>;

export interface RadialBlurOptions {
  amount: number;
  mode: RadialBlurMode;
  /** 0 is the first pixel's centre, 1 the last one's. */
  centerX: number;
  centerY: number;
}

/** About a place in the frame's pixels. */
export const radialBlurAt = (amount: number, mode: RadialBlurMode, { x, y }: Point): RadialBlur => ({
  zoom: mode === 'zoom',
  x,
  y,
  span: amount * FULL_SPAN[mode],
});

/** How far a streak reaches from a pixel that lies so far from the centre. */
export const radialBlurReach = (amount: number, mode: RadialBlurMode, distance: number): number =>
  Math.ceil(distance * Math.expm1((amount * FULL_SPAN[mode]) / 2));

export function applyRadialBlurRgb(
  rgb: Float32Array,
  width: number,
  height: number,
  { amount, mode, centerX, centerY }: RadialBlurOptions,
): Float32Array {
  const centre = { x: centerX * (width - 1) + 0.5, y: centerY * (height - 1) + 0.5 };
  return blurRadially(rgb, width, height, radialBlurAt(amount, mode, centre), { atOnce: true });
}

/** A mask without any weight has its middle in the frame's. */
export function maskCentroidNorm(mask: ArrayLike<number>, width: number, height: number): Point {
  let [weight, across, down] = [0, 0, 0];
  for (let row = 0, at = 0; row < height; row++) {
    for (let column = 0; column < width; column++, at++) {
      weight += mask[at];
      across += mask[at] * column;
      down += mask[at] * row;
    }
  }
  const share = (sum: number, side: number) => (weight > 0 && side > 1 ? sum / weight / (side - 1) : 0.5);
  return { x: share(across, width), y: share(down, height) };
}
