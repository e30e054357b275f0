import type { ColorGradeSafetyProfile } from '#shared/auto-color-types';
import type { ProcessParams } from '#shared/process-params';

const some = (bands: readonly number[] | undefined, test: (value: number) => boolean) =>
  bands?.some(test) ?? false;

/** Raised saturation and lowered lightness of a band bring out what near-greys only seem to hold of it. */
export const hasBandSpeckleMove = (params: Partial<ProcessParams>): boolean =>
  some(params.hslBandSaturation, (value) => value > 0) || some(params.hslBandLightness, (value) => value < 0);

/** Adds what the engine needs to keep moves of single hue bands clean. Guards that are set already stay. */
export function withHslBandSpeckleGuards<P extends Partial<ProcessParams>>(
  params: P,
  profile: ColorGradeSafetyProfile = 'manual',
): P {
  const isMoved = (value: number) => value !== 0;
  const { hslBandHue, hslBandSaturation, hslBandLightness } = params;
  if (![hslBandHue, hslBandSaturation, hslBandLightness].some((bands) => some(bands, isMoved))) return params;
  return {
    hslGamutPlainClamp: 1,
    ...(hasBandSpeckleMove(params) && { hslBandSatNeutralChromaFloor: 0.1 }),
    ...(profile === 'auto-dominant' && { hslBandShadowProtectLo: 0.45, hslBandShadowProtectHi: 0.9 }),
    ...params,
  };
}
