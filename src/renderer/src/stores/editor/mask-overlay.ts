import {
  extractLocalAdjustments,
  isManualMaskProvider,
  type LocalAdjustmentLayer,
} from '#shared/local-adjustment';
import type { MaskPreviewResult } from '#shared/local-mask-types';
import { isPickedThing, maskShare } from '#shared/picked-thing';
import { failureText } from '../../lib/failure-text';
import { counters } from './counters';
import { liveParams } from './live-edit';
import { state, type LocalMaskOverlay } from './state';

export const MASK_LONG_EDGE = 1024;

export function setLocalMaskOverlay({ width, height, pixels }: LocalMaskOverlay) {
  state.localMaskOverlay = { width, height, pixels };
  state.previewPaintEpoch++;
}

export function clearLocalMaskOverlay() {
  shown = null;
  state.localMaskOverlay = null;
  state.previewPaintEpoch++;
}

export function showLocalMask(isShown: boolean) {
  state.showLocalMaskOverlay = isShown;
}

/** Null when there is none left. */
export function selectLocalLayer(layerId: string | null) {
  state.selectedLocalLayerId = layerId;
  if (layerId !== null) return;
  showLocalMask(false);
  clearLocalMaskOverlay();
}

export type MaskAnswer = Exclude<MaskPreviewResult, { status: 'ready' }> | { status: 'ready' };

/** The mask on show, or the one that was asked for. */
interface ShownMask {
  /** What it is made from: nobody asks for the same one twice. */
  source: string | object;
  answer: Promise<MaskAnswer>;
  painted: boolean;
}
let shown: ShownMask | null = null;

const selectedLayer = (): LocalAdjustmentLayer | undefined =>
  extractLocalAdjustments(liveParams()).find(({ id }) => id === state.selectedLocalLayerId);

/** The page itself has drawn the selected layer's mask. */
export function noteDrawnMask() {
  const layer = selectedLayer();
  const answer = Promise.resolve({ status: 'ready' as const });
  shown = layer ? { source: maskSource(layer), answer, painted: true } : null;
}

/** The selected layer's mask as it is on show; null while that is another one, or none. */
export function shownMask(): LocalMaskOverlay | null {
  const layer = selectedLayer();
  return layer && shown?.painted && shown.source === maskSource(layer) ? state.localMaskOverlay : null;
}

/** Answers what became of it; without a selected layer, nothing. */
export async function refreshSelectedLocalMaskOverlay(): Promise<MaskAnswer | undefined> {
  const layer = selectedLayer();
  if (!layer) return void clearLocalMaskOverlay();
  const source = maskSource(layer);
  // Opening a photo takes the overlay away.
  if (shown?.source === source && (!shown.painted || state.localMaskOverlay)) return shown.answer;
  const answer = askForMask(layer).catch((failure: unknown): MaskPreviewResult => {
    return { status: 'error', error: failureText(failure, '未知错误') };
  });
  const mine: ShownMask = { source, answer, painted: false };
  shown = mine;
  const mask = await answer;
  // A newer question, or the hand itself, has the last word.
  if (shown !== mine) return mask;
  if (mask.status === 'ready') {
    setLocalMaskOverlay(mask);
    mine.painted = true;
  } else clearLocalMaskOverlay();
  return mask;
}

/** Changes with the mask alone: sliders leave it as it is. */
function maskSource({ id, providerId, manualMask, samPoints }: LocalAdjustmentLayer): string | object {
  if (manualMask?.kind === 'brush') return manualMask;
  const { faceGeomsStatus, skinAlphaStatus } = state;
  const own = manualMask ?? samPoints ?? [faceGeomsStatus, skinAlphaStatus];
  return JSON.stringify([counters.previewSessionId, id, providerId, own]);
}

async function askForMask(layer: LocalAdjustmentLayer): Promise<MaskPreviewResult> {
  const { providerId, samPoints, samShare } = layer;
  if (isManualMaskProvider(providerId)) return api.editor.resolveLocalLayerMaskPreview(layer, MASK_LONG_EDGE);
  if (providerId !== 'sam') return api.editor.resolveLocalMaskPreview(providerId, MASK_LONG_EDGE);
  if (!samPoints) return { status: 'unavailable', error: '该点选层没有点击点' };
  const sessionId = counters.previewSessionId;
  if (!sessionId) return { status: 'unavailable' };
  const mask = await api.editor.samDecodePreview(samPoints, MASK_LONG_EDGE, sessionId);
  if (mask.status !== 'ready' || isPickedThing(maskShare(mask.pixels, 255), samShare)) return mask;
  return { status: 'unavailable', error: '所选物体不在这张照片中' };
}
