import { distortLens, type FrameWorkOptions } from '#pellux-native';
import type { FramePlacement } from '#shared/color-grade-types';
import type { RgbFrame } from '#shared/pixel-frames';

/**
 * Positive strengths give the barrel form, negative ones the pincushion form. A strength of 0 answers the very
 * buffer it was given. Without a placement the buffer is the whole frame.
 */
export async function applyLensDistortion(
  rgb: Float32Array,
  width: number,
  height: number,
  strength: number,
  placement?: FramePlacement,
  options: FrameWorkOptions = {},
): Promise<RgbFrame> {
  return { rgb: await distortLens(rgb, width, height, strength, { placement, ...options }), width, height };
}
