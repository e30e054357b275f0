import { clamp } from '#shared/clamp';

export const ZERO_EPSILON = 1e-9;

export function sliderRangeContainsZero(min: number, max: number): boolean {
  return min <= ZERO_EPSILON && max >= -ZERO_EPSILON;
}

/** How near to zero a drag lands on it. */
export function sliderZeroSnapThreshold(min: number, max: number, step: number): number {
  const steps = Number.isFinite(step) ? 2 * Math.abs(step) : 0;
  return Math.max(0.01 * Math.max(0, max - min), steps);
}

/** For typed values, which stay as typed. The bounds may come in either order. */
export function clampSliderValue(raw: number, min: number, max: number): number {
  return clamp(Number.isFinite(raw) ? raw : 0, Math.min(min, max), Math.max(min, max));
}

export function clampAndSnapSliderValue(raw: number, min: number, max: number, step: number): number {
  const value = clampSliderValue(raw, min, max);
  const [low, high] = [Math.min(min, max), Math.max(min, max)];
  const snaps =
    sliderRangeContainsZero(low, high) && Math.abs(value) <= sliderZeroSnapThreshold(low, high, step);
  return snaps ? 0 : value;
}

/** What a double click sets; null where the range has no zero. */
export function resolveSliderZeroReset(min: number, max: number): number | null {
  return sliderRangeContainsZero(Math.min(min, max), Math.max(min, max)) ? 0 : null;
}
