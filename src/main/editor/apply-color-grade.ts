import { processColorGradeBundle, type FrameWorkOptions } from '#pellux-native';
import type { ColorGradeOptions, ColorGradeResult } from '#shared/color-grade-types';
import type { ProcessParams } from '#shared/process-params';

/** The colour stage of every preview frame, tile and exported file. The input is never written to. */
export async function applyColorGrade(
  rgb: Float32Array,
  width: number,
  height: number,
  params: Partial<ProcessParams>,
  { placement, into, signal }: ColorGradeOptions & FrameWorkOptions = {},
): Promise<ColorGradeResult> {
  const start = performance.now();
  const graded = await processColorGradeBundle(rgb, width, height, params, { placement, into, signal });
  return {
    rgb: graded,
    warning: null,
    processSrgbMs: performance.now() - start,
    cleanPassMs: 0,
    postCapsMs: 0,
    brightAvoidMs: 0,
    styleLutPersonMs: 0,
    jsFloatByteRoundtrips: 0,
    nativeBufferCopies: 2,
  };
}
