import type { PreviewPass, PreviewSettleReason } from '#shared/portrait-geometry-protocol';

/**
 * What work under way compares after each wait, to find out whether it was overtaken. None of it is watched
 * by the components. What is called a generation, epoch or number only ever rises.
 */
export const counters = {
  /** The photo whose edit the live parameters, layers and geometry are; null while one is being opened. */
  editPhotoId: null as string | null,
  navigationGeneration: 0,

  renderSeq: 0,
  renderEpoch: 0,
  latestRenderRequestId: null as string | null,
  lastRenderFailed: false,
  pendingPreviewPass: 'settle' as PreviewPass,
  pendingSettleReason: null as PreviewSettleReason | null,
  pendingDeferHeavyMattes: false,
  refineGeneration: 0,

  /** Changes follow each other and will settle together. */
  interactiveBurstActive: false,
  pointerInteractionActive: false,
  /** 0 before the first. */
  lastSliderInputTs: 0,
  paramsRevision: 0,
  settleRequestedForRevision: -1,

  previewSessionId: null as string | null,
  geometryRevision: 0,

  inspectOverlaySeq: 0,
};

/** A photo's opening makes all that belonged to the session before it meaningless. */
export function resetGeometryProtocolState() {
  counters.previewSessionId = null;
  counters.geometryRevision = 0;
  counters.paramsRevision = 0;
  counters.latestRenderRequestId = null;
  counters.settleRequestedForRevision = -1;
}
