import { clamp } from '#shared/clamp';
import { displayedFrame } from '#shared/displayed-frame';
import { defaultGeometry, type EditGeometry } from '#shared/editor-types';
import {
  extractRgbaViewport,
  inspectOverlayGeometryToken,
  planInspectOverlayRequest,
  type InspectOverlayFrame,
  type InspectOverlayView,
  type InspectViewportResult,
  type SentInspectRequest,
  type SentInspectResult,
} from '#shared/inspect-overlay';
import { unpackPixels } from '#shared/packed-pixels';
import { isOvertaken } from '#shared/preview-session-types';
import { zoomDisplayFactor } from '#shared/preview-quality';
import type { ProcessParams } from '#shared/process-params';
import { longEdge, type Rect } from '#shared/rect';
import { freeMemory } from '../../lib/free-memory';
import { usePreviewPreferencesStore } from '../preview-preferences';
import { counters } from './counters';
import { looksAlike } from './face-groups';
import { displayGeometry, previewSize } from './framing';
import { liveParams } from './live-edit';
import { state, type DetectorStatus } from './state';

const MIN_ZOOM_PERCENT = 10;
const MAX_ZOOM_PERCENT = 400;
const ZOOM_STEP = 25;

export function setZoomPercent(percent: number) {
  state.zoomMode = 'custom';
  state.zoomPercent = clamp(Math.round(percent), MIN_ZOOM_PERCENT, MAX_ZOOM_PERCENT);
}

export function noteFitPercent(percent: number) {
  state.fitPercent = percent;
}

/** A fitted picture has any size: the first step out of "fit" goes on from there. */
const stepOnScreen = (round: (steps: number) => number) =>
  state.zoomMode === 'fit' ? round(state.fitPercent / ZOOM_STEP) * ZOOM_STEP : state.zoomPercent;

export const zoomIn = () => setZoomPercent(stepOnScreen(Math.floor) + ZOOM_STEP);
export const zoomOut = () => setZoomPercent(stepOnScreen(Math.ceil) - ZOOM_STEP);

export function resetZoomToFit() {
  state.zoomMode = 'fit';
  state.zoomPercent = 100;
  dropInspectOverlay();
}

/**
 * To be told with each change of the view. Frames that follow the hand show that part alone, and so more of it; null has
 * them show the whole photo.
 */
export function noteVisiblePart(part: Rect | null) {
  counters.visiblePart = part;
  // It would leave the rest black.
  state.partUnderHand = null;
  if (!part || !counters.previewSessionId) return;
  const shown = { view: part, displayGeometry: displayGeometry() ?? undefined };
  api.editor.prepareHand?.(shown).catch((error) => console.warn('[editor] prepareHand failed:', error));
}

/** An answer on its way is dropped as well. */
function dropInspectOverlay() {
  counters.inspectOverlaySeq++;
  state.inspectOverlay = null;
}

interface ShownEdit {
  params: ProcessParams;
  framing: string;
}

/** Which edit each piece shows. */
const shownEdit = new WeakMap<InspectOverlayFrame, ShownEdit>();

const shownGeometry = () => displayGeometry() ?? defaultGeometry();
const framing = () => inspectOverlayGeometryToken(shownGeometry());

/**
 * The piece shows the edit as it is, or as the frame below still does: without it, the picture would blur for a moment
 * whenever the hand begins. Once a frame shows what the hand does, the piece would hide that.
 */
export function isInspectOverlayCurrent(): boolean {
  const edit = state.inspectOverlay && shownEdit.get(state.inspectOverlay);
  if (!edit || edit.framing !== framing()) return false;
  return looksAlike(edit.params, state.params) || looksAlike(edit.params, state.presentedParams);
}

const isOfNow = (edit: ShownEdit) => looksAlike(edit.params, state.params) && edit.framing === framing();

/**
 * Has the visible part of the photo graded from its file, where that holds more than the preview. Answers whether it is
 * worth another try: a frame came first, which need not be one that will be shown.
 */
export async function syncInspectOverlay(view: InspectOverlayView): Promise<boolean> {
  const request = state.photoSwitchPhase === 'switching' ? null : requestFor(view);
  const grade = api.editor.gradeInspectViewport;
  if (!request || !grade) {
    dropInspectOverlay();
    return false;
  }
  const seq = ++counters.inspectOverlaySeq;
  const edit = { params: request.params, framing: framing() };
  const isNewest = () => seq === counters.inspectOverlaySeq;
  const show = (overlay: InspectOverlayFrame | null) => {
    if (!isNewest()) return;
    if (overlay) shownEdit.set(overlay, edit);
    state.inspectOverlay = overlay;
  };
  return grade(request).then(
    (answer) => {
      // The hand at work needs the page's time: a piece of the edit of before would only be hidden.
      if (answer.ok && !isOfNow(edit)) discard(answer);
      else if (isNewest()) show(answer.ok ? pieceOf(answer, request) : null);
      return false;
    },
    (failure) => {
      show(null);
      if (isOvertaken(failure)) return isNewest();
      console.warn('[editor] no sharp piece:', failure);
      return false;
    },
  );
}

type Piece = Extract<SentInspectResult | InspectViewportResult, { ok: true }>;

function discard(piece: Piece) {
  if ('packed' in piece) freeMemory(piece.packed.buffer);
}

/** Only the newest piece is ever looked at: they share their memory. */
let memory = new ArrayBuffer(0);

function pieceOf(answer: Piece, { viewport: previewViewport }: SentInspectRequest): InspectOverlayFrame {
  const { width, height } = answer;
  if ('rgb' in answer) {
    return {
      ...extractRgbaViewport(answer.rgb, width, height, { x: 0, y: 0, width, height }),
      previewViewport,
    };
  }
  const { packed, ...piece } = answer;
  const length = 4 * width * height;
  if (memory.byteLength < length) memory = new ArrayBuffer(length);
  const rgba = unpackPixels(packed, width, height, new Uint8ClampedArray(memory, 0, length));
  freeMemory(packed.buffer);
  return { ...piece, rgba };
}

/** What the preview shows along its longer side, in its own pixels. */
function previewEdge(geometry: EditGeometry): number {
  const picture = previewSize();
  // Of what is cropped, it has only a part as well.
  const edge = longEdge(displayedFrame(picture, geometry));
  const { effectiveCap } = usePreviewPreferencesStore();
  // A fitted picture is seldom looked at closely: it waits for a larger decode, if that will do.
  const isGrowing = state.zoomMode === 'fit' && state.previewLongEdge < effectiveCap;
  const grown = isGrowing ? Math.min(effectiveCap, state.sourceLongEdge) / longEdge(picture) : 1;
  return Math.round(edge * Math.max(1, grown));
}

function requestFor(view: InspectOverlayView): SentInspectRequest | null {
  const geometry = shownGeometry();
  const pixelRatio = devicePixelRatio || 1;
  const { scrollLeft, scrollTop, viewWidth, viewHeight, previewDisplay } = view;
  // Fitted, a tight crop is enlarged as well: to the planner, each size is some zoom.
  const percent = state.zoomMode === 'custom' ? state.zoomPercent : view.shownPercent;
  if (!percent) return null;
  const screenScale = (pixelRatio * percent) / 100;
  const request = planInspectOverlayRequest({
    ...view,
    sourcePath: state.photo?.path,
    params: liveParams(),
    geometry,
    cropCommitted: true,
    zoomMode: 'custom',
    zoomPercent: percent,
    // It multiplies this by the zoom. What counts is the picture, which may be smaller than the stage or reach beyond it.
    physicalStageEdge: (longEdge(previewDisplay) * screenScale) / zoomDisplayFactor(percent, 'custom'),
    previewLongEdge: previewEdge(geometry),
    scroll: { scrollLeft, scrollTop, viewWidth, viewHeight },
    sourceWidth: state.sourceWidth,
    sourceHeight: state.sourceHeight,
    sourceLongEdge: state.sourceLongEdge,
  });
  if (!request) return null;
  const isMissing = (status: DetectorStatus) => status === 'empty' || status === 'error';
  return {
    ...request,
    screenScale,
    notFound: [
      ...(isMissing(state.faceGeomsStatus) ? (['faces'] as const) : []),
      ...(isMissing(state.bodyPoseStatus) ? (['pose'] as const) : []),
    ],
  };
}
