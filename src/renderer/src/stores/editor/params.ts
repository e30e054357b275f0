import {
  identityManualDelta,
  isManualDeltaNumericKey,
  manualDeltaFromFinalBand,
  manualDeltaFromFinalScalar,
  resetManualHsl as withoutHsl,
  type HslBandKey,
} from '#shared/layered-color-grade';
import { shouldLiveColorPreview } from '#shared/live-color-preview';
import type {
  ClothingBeautifyProcessParams,
  FaceReshapeGateModeId,
  FaceReshapeKernelId,
  ImageBeautifyProcessParams,
  ProcessParams,
  ToneCurves,
} from '#shared/process-params';
import { changeEditAsStep, changeEditWhileMoving, changeParamsWhileMoving } from './change-edit';
import { prefetchSkyMatteBestEffort } from './portrait-session';
import { state } from './state';

type KeysOf<Record, Value> = {
  [Key in keyof Record]-?: NonNullable<Record[Key]> extends Value ? Key : never;
}[keyof Record];

/** The parameters that sliders move. */
export type NumericParamKey = KeysOf<ProcessParams, number>;

export function setParam(key: NumericParamKey, value: number) {
  const liveColor = shouldLiveColorPreview(key);
  if (isManualDeltaNumericKey(key)) {
    const manualDelta = manualDeltaFromFinalScalar(state.manualDelta, key, value, state.aiAesthetic);
    changeEditWhileMoving({ manualDelta }, { liveColor });
  } else {
    changeParamsWhileMoving({ [key]: value }, { liveColor });
  }
}

export function setHslBandParam(key: HslBandKey, band: number, value: number) {
  const manualDelta = manualDeltaFromFinalBand(state.manualDelta, key, band, value, state.aiAesthetic);
  changeEditWhileMoving({ manualDelta }, { liveColor: true });
}

/** The first change switches the curves on. */
export function setToneCurvePoint(channel: Exclude<keyof ToneCurves, 'enabled'>, point: number, y: number) {
  const curves = state.params?.toneCurves;
  if (!curves) return;
  const toneCurves = { ...curves, enabled: true, [channel]: curves[channel].with(point, y) };
  changeParamsWhileMoving({ toneCurves }, { liveColor: true });
}

export function setStyleLutPath(styleLutPath: string | null) {
  changeParamsWhileMoving({ styleLutPath }, { liveColor: true });
}

export function setImageBeautifyField<Key extends keyof ImageBeautifyProcessParams>(
  key: Key,
  value: ImageBeautifyProcessParams[Key],
) {
  changeParamsWhileMoving({ [key]: value });
  // Its frame waits for the hand to rest. What takes longest need not.
  if (key === 'skyReplacePreset' && value) void prefetchSkyMatteBestEffort();
}

export function setClothingBeautifyField<Key extends keyof ClothingBeautifyProcessParams>(
  key: Key,
  value: ClothingBeautifyProcessParams[Key],
) {
  changeParamsWhileMoving({ [key]: value });
}

/** Also leaves the calibration of edits made by an older version. */
export function setReshapeKernel(reshapeKernel: FaceReshapeKernelId) {
  changeParamsWhileMoving({ reshapeKernel, reshapeEvalLegacy: null });
}

export function setReshapeGateMode(reshapeGateMode: FaceReshapeGateModeId) {
  changeParamsWhileMoving({ reshapeGateMode });
}

/** Several values as one step. The hue bands have their own actions and are left alone. */
export async function patchParams(patch: Partial<ProcessParams>) {
  let { manualDelta } = state;
  for (const [key, value] of Object.entries(patch)) {
    if (isManualDeltaNumericKey(key) && typeof value === 'number') {
      manualDelta = manualDeltaFromFinalScalar(manualDelta, key, value, state.aiAesthetic);
    }
  }
  await changeEditAsStep({ params: { ...state.params!, ...patch }, manualDelta });
}

export const resetManualHsl = () => changeEditAsStep({ manualDelta: withoutHsl(state.manualDelta) });

/** What the AI did stays. */
export const resetManualColor = () => changeEditAsStep({ manualDelta: identityManualDelta() });
