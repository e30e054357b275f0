import type { PortraitGeometryBinding, PreviewSettleReason } from '#shared/portrait-geometry-protocol';
import { counters } from './counters';
import { state } from './state';

let rendering = false;
let queued = false;

export function scheduleRender(_options: { liveColor?: boolean } = {}) {
  counters.lastSliderInputTs = performance.now();
  void renderNow();
}

export function queueLiveColorPreview() {}

export function beginPointerInteraction() {}

export function endInteractivePreview(_reason: PreviewSettleReason = 'fallback') {}

export function currentGeometryBinding(): PortraitGeometryBinding | null {
  return null;
}

export async function renderNow(): Promise<void> {
  if (rendering) {
    queued = true;
    return;
  }
  rendering = true;
  try {
    do {
      queued = false;
      await performRender();
    } while (queued);
  } finally {
    rendering = false;
  }
}

export async function performRender(): Promise<void> {
  if (!state.params) return;
  const mine = counters.navigationGeneration;
  const inputTs = counters.lastSliderInputTs;
  counters.lastSliderInputTs = 0;
  state.status = 'rendering';
  try {
    const frame = await api.editor.renderPreview(state.params);
    if (mine !== counters.navigationGeneration) return;
    state.pendingInputToPaintAt = inputTs || null;
    state.previewImageData = new ImageData(frame.pixels, frame.width, frame.height);
    state.status = 'ready';
  } catch (failure) {
    if (mine !== counters.navigationGeneration) return;
    state.status = 'error';
    state.error = (failure as Error).message;
  }
}
