import {
  extractLocalAdjustments,
  LOCAL_ADJUSTMENT_MAX_LAYERS,
  type LocalAdjustmentLayer,
  type LocalMaskProviderId,
} from '#shared/local-adjustment';
import { changeEditAsStep } from './change-edit';
import { liveParams } from './live-edit';
import { state } from './state';

export const TOO_MANY_LAYERS = `最多 ${LOCAL_ADJUSTMENT_MAX_LAYERS} 个局部层`;

/** A photo that is being opened takes no masks yet. One that is being rendered does. */
export const takesMasks = () => liveParams() !== null && state.status !== 'loading';

const storedLayers = (): LocalAdjustmentLayer[] => {
  const layers = state.params?.localAdjustments;
  return Array.isArray(layers) ? layers : [];
};

export const selectedStoredLayer = () => storedLayers().find(({ id }) => id === state.selectedLocalLayerId);

/** With one layer replaced; all others stay the same records. Null when there is no such layer. */
export function layersWith(
  layerId: string | null,
  change: (layer: LocalAdjustmentLayer) => LocalAdjustmentLayer,
): LocalAdjustmentLayer[] | null {
  const layers = storedLayers();
  const index = layers.findIndex(({ id }) => id === layerId);
  return index < 0 ? null : layers.with(index, change(layers[index]));
}

export function newLayerId(): string {
  const end = Math.random().toString(36).slice(2, 8).padEnd(6, '0');
  return `local-${Date.now().toString(36)}-${end}`;
}

export function numberedName(label: string, providerId: LocalMaskProviderId): string {
  return `${label} ${1 + storedLayers().filter((layer) => layer.providerId === providerId).length}`;
}

/** Adds and selects it, as one step. Answers its frame, or null when there is no room for it. */
export function addLayer(layer: LocalAdjustmentLayer): Promise<void> | null {
  const layers = extractLocalAdjustments(state.params);
  if (layers.length >= LOCAL_ADJUSTMENT_MAX_LAYERS) return null;
  state.selectedLocalLayerId = layer.id;
  state.showLocalMaskOverlay = true;
  return changeEditAsStep({ params: { ...state.params!, localAdjustments: [...layers, layer] } });
}
