import { clamp } from './clamp';
import type { RawSourceMeta } from './decode-types';
import type { PreviewPass } from './portrait-geometry-protocol';
import type { ProcessParams } from './process-params';

/** Mired that a full turn of the temperature slider moves: even steps in mired look even. */
export const WB_TEMP_MIRED_SPAN = 120;
export const WB_MIN_KELVIN = 1667;
export const WB_MAX_KELVIN = 25000;
export const WB_D65_KELVIN = 6504;

/** The decoder's own numbers for these ways of treating clipped highlights. */
export const RAW_HIGHLIGHT_BLEND = 2;
export const RAW_HIGHLIGHT_REBUILD = 5;

/** Where the sliders of a reference converter end. */
export const REFERENCE_WB_RAIL = 100;

export const clampWbSlider = (value: number) => (Number.isFinite(value) ? clamp(value, -1, 1) : 0);

export const clampKelvin = (kelvin: number) =>
  Number.isFinite(kelvin) ? clamp(kelvin, WB_MIN_KELVIN, WB_MAX_KELVIN) : WB_D65_KELVIN;

export function kelvinFromTemperatureSlider(baseKelvin: number, temperature: number): number {
  const mired = 1e6 / clampKelvin(baseKelvin) - WB_TEMP_MIRED_SPAN * clampWbSlider(temperature);
  return clampKelvin(1e6 / clamp(mired, 1e6 / WB_MAX_KELVIN, 1e6 / WB_MIN_KELVIN));
}

/** "5200K", or with an offset "6930K · +40". */
export function formatRawTemperatureBadge(baseKelvin: number, temperature: number): string {
  const kelvin = Math.round(kelvinFromTemperatureSlider(baseKelvin, temperature));
  const offset = Math.round(100 * clampWbSlider(temperature));
  if (offset === 0) return `${kelvin}K`;
  return `${kelvin}K · ${offset > 0 ? '+' : '-'}${Math.abs(offset)}`;
}

/** What is in the developed pixels already must not be graded again. */
export function paramsWithoutBakedRawWb<P extends Partial<ProcessParams>>(
  params: P,
  raw: RawSourceMeta | null | undefined,
): P {
  return raw?.wbFromKelvin ? { ...params, temperature: 0, tint: 0 } : params;
}

/** During a drag, the grade carries what the sliders have moved since the last development. */
export function paramsForRawWbPreview<P extends Partial<ProcessParams>>(
  params: P,
  raw: RawSourceMeta | null | undefined,
  pass: PreviewPass,
  bakedTemperature: number,
  bakedTint: number,
): P {
  if (!raw?.wbFromKelvin || pass !== 'drag') return paramsWithoutBakedRawWb(params, raw);
  return {
    ...params,
    temperature: (params.temperature ?? 0) - bakedTemperature,
    tint: (params.tint ?? 0) - bakedTint,
  };
}

const isMoved = (slider: number) => Math.abs(slider) > 1e-4;

export const resolveRawHighlightMode = (temperature: number, tint: number) =>
  isMoved(temperature) || isMoved(tint) ? RAW_HIGHLIGHT_REBUILD : RAW_HIGHLIGHT_BLEND;

export const referenceWbToSlider = (value: number) =>
  Number.isNaN(value) ? 0 : clamp(value / REFERENCE_WB_RAIL, -1, 1);
