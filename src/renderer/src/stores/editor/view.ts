import { clamp } from '#shared/clamp';
import type { InspectOverlayView } from '#shared/inspect-overlay';
import { counters } from './counters';
import { state } from './state';

const MIN_ZOOM_PERCENT = 10;
const MAX_ZOOM_PERCENT = 400;
const ZOOM_STEP = 25;

export function setZoomPercent(percent: number) {
  state.zoomMode = 'custom';
  state.zoomPercent = clamp(Math.round(percent), MIN_ZOOM_PERCENT, MAX_ZOOM_PERCENT);
}

/** A fitted picture has any size: the first step out of "fit" must not turn it the other way. */
const stepOnScreen = (round: (steps: number) => number) =>
  state.zoomMode === 'fit' ? round(state.fitPercent / ZOOM_STEP) * ZOOM_STEP : state.zoomPercent;

export const zoomIn = () => setZoomPercent(Math.max(state.zoomPercent, stepOnScreen(Math.floor)) + ZOOM_STEP);
export const zoomOut = () => setZoomPercent(stepOnScreen(Math.ceil) - ZOOM_STEP);

export function resetZoomToFit() {
  state.zoomMode = 'fit';
  state.zoomPercent = 100;
  dropInspectOverlay();
}

/** An answer on its way is dropped as well. */
function dropInspectOverlay() {
  counters.inspectOverlaySeq++;
  state.inspectOverlay = null;
}

/** Parts of the file can't be graded by themselves yet: the preview stays what is seen. */
export function syncInspectOverlay(_view: InspectOverlayView) {
  if (state.inspectOverlay) dropInspectOverlay();
}
