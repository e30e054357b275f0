import { clamp } from '#shared/clamp';
import { shouldLiveColorPreview } from '#shared/live-color-preview';
import {
  cloneLocalGradeParams,
  createLocalAdjustmentLayer,
  type LocalAdjustmentLayer,
  type LocalGradeParams,
  type LocalMaskProviderId,
  type RadialBlurMode,
} from '#shared/local-adjustment';
import { HSL_BAND_KEYS } from '#shared/layered-color-grade';
import { isOneOf } from '#shared/is-one-of';
import { changeParamsWhileMoving } from './change-edit';
import { addLayer, layersWith, newLayerId } from './layer-list';

/** With a mask of its own, which the session makes. */
export async function addMaskLayer(providerId: LocalMaskProviderId) {
  await addLayer(createLocalAdjustmentLayer(providerId, newLayerId()));
}

function changeWhileMoving(
  layerId: string,
  change: (layer: LocalAdjustmentLayer) => LocalAdjustmentLayer,
  liveColor = true,
) {
  const localAdjustments = layersWith(layerId, change);
  if (localAdjustments) changeParamsWhileMoving({ localAdjustments }, { liveColor });
}

/** Follows the hand like the same slider of the whole photo. */
export function updateLocalLayerParams(layerId: string, patch: Partial<LocalGradeParams>) {
  const isLive = (key: string) => shouldLiveColorPreview(key) || isOneOf<string>(HSL_BAND_KEYS, key);
  changeWhileMoving(
    layerId,
    (layer) => ({ ...layer, params: cloneLocalGradeParams({ ...layer.params, ...patch }) }),
    Object.keys(patch).every(isLive),
  );
}

export function updateLocalLayerOpacity(layerId: string, opacity: number) {
  changeWhileMoving(layerId, (layer) => ({ ...layer, opacity: clamp(opacity, 0, 1) }));
}

export function updateLocalLayerRadialBlur(
  layerId: string,
  {
    radialBlurAmount: amount,
    radialBlurMode: mode,
  }: { radialBlurAmount?: number; radialBlurMode?: RadialBlurMode },
) {
  changeWhileMoving(
    layerId,
    (layer) => ({
      ...layer,
      ...(typeof amount === 'number' && { radialBlurAmount: clamp(amount, 0, 1) }),
      ...(isOneOf(['spin', 'zoom'], mode) && { radialBlurMode: mode }),
    }),
    false,
  );
}
