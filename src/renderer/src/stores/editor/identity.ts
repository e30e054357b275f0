import { ADDITIVE_SCALAR_KEYS, HSL_BAND_KEYS, type ManualDelta } from '#shared/layered-color-grade';
import { HSL_BAND_COUNT } from '#shared/process-params';

export const identityManualDelta = () =>
  Object.fromEntries([
    ...ADDITIVE_SCALAR_KEYS.map((key) => [key, 0]),
    ...HSL_BAND_KEYS.map((key) => [key, Array<number>(HSL_BAND_COUNT).fill(0)]),
  ]) as ManualDelta;
