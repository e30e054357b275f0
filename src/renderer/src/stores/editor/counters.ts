import type { PhotoRawChoices } from '#shared/editor-types';
import type { PreviewPass, PreviewSettleReason } from '#shared/portrait-geometry-protocol';
import type { Rect } from '#shared/rect';

/**
 * What work under way compares after each wait, to find out whether it was overtaken. None of it is watched
 * by the components. What is called a generation, epoch or number only ever rises.
 */
export const counters = {
  /** The photo that the live parameters, layers and geometry belong to; null while a photo is being opened. */
  editPhotoId: null as string | null,
  /** The live edit is that of a photo which is left before its picture came. These are its RAW choices. */
  leftUnopened: null as PhotoRawChoices | null,
  /** The photo was given AI colour that is still to be run on it. */
  pendingAutoColorReplay: false,
  /** The kept syncs that its edit has taken. */
  takenSyncs: undefined as readonly string[] | undefined,
  /** Moves with every opening, also of the same photo, and when the project is left. */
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
  /** The revision of the first of them. */
  burstRevision: 0,
  liveColorQueued: false,
  /** The slider in the hand was taken hold of for another photo. */
  pointerFromBefore: false,
  /** 0 before the first. */
  lastSliderInputTs: 0,
  paramsRevision: 0,
  /** The newest that a render was asked for. */
  sentRevision: -1,
  settleRequestedForRevision: -1,

  previewSessionId: null as string | null,
  geometryRevision: 0,

  /** How much of the frame is on screen, in its fractions; null while that is changing. */
  visiblePart: null as Rect | null,
  /** The photo of the whole frame on show. */
  wholeFrameOf: null as string | null,

  inspectOverlaySeq: 0,
};

/** To be asked after each wait. The photo's id alone would not do: A, B, A looks as if nothing had happened. */
export function sameNavigation(): () => boolean {
  const mine = counters.navigationGeneration;
  return () => mine === counters.navigationGeneration;
}

/** A photo's opening makes all that belonged to the session before it meaningless. */
export function resetGeometryProtocolState() {
  counters.previewSessionId = null;
  counters.geometryRevision = 0;
  counters.paramsRevision = 0;
  counters.latestRenderRequestId = null;
  counters.sentRevision = -1;
  counters.settleRequestedForRevision = -1;
}
