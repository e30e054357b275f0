import type { PreviewOpenResult } from '#shared/preview-session-types';
import { counters } from './counters';
import { state } from './state';

/** After every decode of the open photo; the session follows. */
export function adoptDecodedPreviewSize(opened: PreviewOpenResult) {
  state.previewWidth = opened.width;
  state.previewHeight = opened.height;
  state.sourceWidth = pixels(opened.sourceWidth);
  state.sourceHeight = pixels(opened.sourceHeight);
  state.sourceLongEdge = Number.isFinite(opened.sourceLongEdge)
    ? pixels(opened.sourceLongEdge)
    : Math.max(state.sourceWidth, state.sourceHeight);
}

const pixels = (size: number) => (Number.isFinite(size) ? Math.max(0, Math.round(size)) : 0);

/** Frames asked for before can no longer be shown. */
export function adoptPreviewSessionFromDimensions(opened: PreviewOpenResult) {
  counters.previewSessionId = opened.previewSessionId ?? null;
  counters.geometryRevision = state.faceGeoms?.length ? 1 : 0;
  counters.paramsRevision++;
}
