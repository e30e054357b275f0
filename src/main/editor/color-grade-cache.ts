import type { ColorGradeSafetyProfile } from '#shared/auto-color-types';
import type { AiAesthetic } from '#shared/layered-color-grade';
import { contentText, stageForParamKey } from '#shared/preview-stage';
import type { ProcessParams } from '#shared/process-params';

/** Covers what the colour grade reads. Lens distortion is corrected later, outside every cached frame. */
export function colorGradeFingerprint(params: Partial<ProcessParams>): string {
  return contentText(
    Object.fromEntries(
      Object.entries(params).filter(([key]) => key !== 'lensDistortion' && stageForParamKey(key) === 'color'),
    ),
  );
}

/** The same numbers are graded otherwise when an AI layer has a share in them. */
export function colorGradeCacheKey(
  params: Partial<ProcessParams>,
  safetyProfile: ColorGradeSafetyProfile,
  aiAesthetic: AiAesthetic | null,
): string {
  const recipe = aiAesthetic && [
    aiAesthetic.recipeVersion,
    aiAesthetic.blacks,
    aiAesthetic.hslBandHue,
    aiAesthetic.hslBandSaturation,
    aiAesthetic.hslBandLightness,
    aiAesthetic.safetyProfile,
  ];
  return JSON.stringify([colorGradeFingerprint(params), safetyProfile, recipe]);
}
