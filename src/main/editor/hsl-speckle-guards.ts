import type { ColorGradeSafetyProfile } from '#shared/auto-color-types';
import type { ProcessParams } from '#shared/process-params';
import { hasBandSpeckleMove } from './bright-avoid';

/** Adds what the engine needs to keep moves of single hue bands clean. Guards that are set already stay. */
export function withHslBandSpeckleGuards<P extends Partial<ProcessParams>>(
  params: P,
  profile: ColorGradeSafetyProfile = 'manual',
): P {
  const { hslBandHue, hslBandSaturation, hslBandLightness } = params;
  const bands = [hslBandHue, hslBandSaturation, hslBandLightness];
  // The engine takes what is missing or no number for 0.
  if (!bands.some((values) => values?.some((value) => Number.isFinite(value) && value !== 0))) return params;
  return {
    hslGamutPlainClamp: 1,
    ...(hasBandSpeckleMove(params) && { hslBandSatNeutralChromaFloor: 0.1 }),
    ...(profile === 'auto-dominant' && { hslBandShadowProtectLo: 0.45, hslBandShadowProtectHi: 0.9 }),
    ...params,
  };
}
