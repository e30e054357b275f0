import type { ProcessParams } from '#shared/process-params';

/** A smaller value is a rounding error, not an adjustment. */
export const EPS = 1e-6;

type Bands = Partial<Pick<ProcessParams, 'hslBandHue' | 'hslBandSaturation' | 'hslBandLightness'>>;

/** Whether the hue band differs from the photo's own colours, by hand or by the AI. */
export function hslBandHasManualDelta(params: Bands | null | undefined, index: number): boolean {
  const { hslBandHue, hslBandSaturation, hslBandLightness } = params ?? {};
  return [hslBandHue, hslBandSaturation, hslBandLightness].some((band) => Math.abs(band?.[index] ?? 0) > EPS);
}
