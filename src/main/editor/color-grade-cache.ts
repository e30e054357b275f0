import type { ColorGradeSafetyProfile } from '#shared/auto-color-types';
import type { AiAesthetic } from '#shared/layered-color-grade';
import { contentText } from '#shared/preview-stage';
import type { ProcessParams } from '#shared/process-params';
import { ownParams } from '#shared/stages';

/** Covers what the colour grade reads. */
export const colorGradeFingerprint = (params: Partial<ProcessParams>): string =>
  contentText(ownParams('color', params));

/** The same numbers are graded otherwise when an AI layer has a share in them. */
export const colorGradeProfile = (
  safetyProfile: ColorGradeSafetyProfile,
  aiAesthetic: AiAesthetic | null | undefined,
) => [
  safetyProfile,
  aiAesthetic && [
    aiAesthetic.recipeVersion,
    aiAesthetic.blacks,
    aiAesthetic.hslBandHue,
    aiAesthetic.hslBandSaturation,
    aiAesthetic.hslBandLightness,
    aiAesthetic.safetyProfile,
  ],
];

export const colorGradeCacheKey = (
  params: Partial<ProcessParams>,
  safetyProfile: ColorGradeSafetyProfile,
  aiAesthetic: AiAesthetic | null,
): string => JSON.stringify([colorGradeFingerprint(params), colorGradeProfile(safetyProfile, aiAesthetic)]);
