import type { HslBandKey } from '#shared/layered-color-grade';
import type {
  ClothingBeautifyProcessParams,
  ImageBeautifyProcessParams,
  ProcessParams,
  ToneCurves,
} from '#shared/process-params';
import { scheduleRender } from './render';
import { state } from './state';

type KeysOf<Record, Value> = {
  [Key in keyof Record]-?: NonNullable<Record[Key]> extends Value ? Key : never;
}[keyof Record];

/** The parameters that sliders move. */
export type NumericParamKey = KeysOf<ProcessParams, number>;

export function setParam(key: NumericParamKey, value: number) {
  if (!state.params) return;
  state.params = { ...state.params, [key]: value };
  scheduleRender({ liveColor: true });
}

export function setHslBandParam(_key: HslBandKey, _band: number, _value: number) {}

export function setToneCurvePoint(
  _channel: Exclude<keyof ToneCurves, 'enabled'>,
  _point: number,
  _value: number,
) {}

export function setStyleLutPath(_path: string | null) {}

export function setImageBeautifyField<Key extends keyof ImageBeautifyProcessParams>(
  _key: Key,
  _value: ImageBeautifyProcessParams[Key],
) {}

export function setClothingBeautifyField<Key extends keyof ClothingBeautifyProcessParams>(
  _key: Key,
  _value: ClothingBeautifyProcessParams[Key],
) {}

export async function patchParams(_patch: Partial<ProcessParams>) {}

export async function resetParams() {}

export async function resetAllEdits() {}

export async function resetManualHsl() {}

export async function resetManualColor() {}

export function syncParamsFromLayers() {}
