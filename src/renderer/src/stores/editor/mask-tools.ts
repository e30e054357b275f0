import { drawLine, drawMask, isDrawnMask, type DrawnMask, type MaskBytes } from '#shared/drawn-mask';
import {
  createLocalAdjustmentLayer,
  LOCAL_MASK_PROVIDER_LABELS,
  MAX_BRUSH_STROKES,
  MAX_STROKE_POINTS,
  type BrushMask,
  type ManualMask,
  type ManualMaskProviderId,
  type MaskPoint,
} from '#shared/local-adjustment';
import { beginStroke, extendStroke, type LiveStroke } from './brush-stroke';
import { clearPreviewScheduleTimers } from './burst';
import { changeEditAsStep } from './change-edit';
import { counters, sameNavigation } from './counters';
import { liveParams } from './live-edit';
import {
  addLayer,
  layersWith,
  newLayerId,
  numberedName,
  selectedStoredLayer,
  TOO_MANY_LAYERS,
} from './layer-list';
import {
  clearLocalMaskOverlay,
  MASK_LONG_EDGE,
  noteDrawnMask,
  refreshSelectedLocalMaskOverlay,
  shownMask,
} from './mask-overlay';
import { endInteractivePreview, renderEdit } from './render-schedule';
import { state } from './state';
import { captureUndoBase, commitPendingUndo } from './undo-steps';

export {
  clearLocalMaskOverlay,
  refreshSelectedLocalMaskOverlay,
  selectLocalLayer,
  setLocalMaskOverlay,
  showLocalMask,
} from './mask-overlay';

const TOO_MANY_STROKES = `一个画笔层最多 ${MAX_BRUSH_STROKES} 笔，请新建画笔层继续`;

export async function beginManualMaskTool(mode: ManualMaskProviderId) {
  if (!liveParams()) return;
  cancelSamPick();
  await finishGesture();
  const frame = selectedStoredLayer()?.providerId === mode ? renderEdit() : addToolLayer(mode);
  if (!frame) return;
  state.manualMaskMode = mode;
  state.manualDragStart = null;
  state.showLocalMaskOverlay = true;
  await Promise.all([refreshSelectedLocalMaskOverlay(), frame]);
}

/** Answers its frame, or null when there is no room for it. */
function addToolLayer(mode: ManualMaskProviderId): Promise<void> | null {
  const name = numberedName(LOCAL_MASK_PROVIDER_LABELS[mode], mode);
  const frame = addLayer(createLocalAdjustmentLayer(mode, newLayerId(), { name }));
  if (!frame) state.syncStatusMessage = TOO_MANY_LAYERS;
  return frame;
}

/** Before the hand sets to work: the layer may have been taken back or removed since the tool was chosen. */
export function replaceLostToolLayer() {
  const mode = state.manualMaskMode;
  if (mode && liveParams() && !selectedStoredLayer()) void addToolLayer(mode);
}

export function cancelSamPick() {
  if (state.samPickMode) clearLocalMaskOverlay();
  state.samPickMode = false;
  state.samPickBusy = false;
  state.samDraftPoints = [];
  state.samPickHint = null;
}

export function cancelManualMaskTool() {
  void finishGesture();
  state.manualMaskMode = null;
  state.manualDragStart = null;
  state.brushErase = false;
}

// --- Gestures: the page draws while the hand does, and the photo follows when it lets go.

/** Whether the photo is still the one that the hand is drawing on; null when it draws on none. */
let drawsHere: (() => boolean) | null = null;
const isDrawing = () => drawsHere?.() === true;

function beginGesture() {
  if (isDrawing()) return;
  // A slider that has not come to rest is a step of its own.
  if (counters.interactiveBurstActive) endInteractivePreview('pointer');
  commitPendingUndo();
  captureUndoBase();
  drawsHere = sameNavigation();
}

async function finishGesture() {
  const here = isDrawing();
  drawsHere = null;
  live = null;
  if (!here) return;
  commitPendingUndo();
  clearPreviewScheduleTimers();
  await renderEdit();
}

function replaceMask(mask: ManualMask) {
  const localAdjustments = layersWith(state.selectedLocalLayerId, (layer) => ({
    ...layer,
    manualMask: mask,
  }));
  if (localAdjustments) state.params = { ...state.params!, localAdjustments };
}

/** Not into a layer whose mask is of another kind: it may have been selected meanwhile. */
const takes = ({ kind }: ManualMask) => liveParams() !== null && selectedMask()?.kind === kind;

/** For a gesture under way: without a step, a write or a render. */
export async function patchSelectedManualMaskLive(mask: ManualMask) {
  if (!takes(mask)) return;
  beginGesture();
  replaceMask(mask);
  if (isDrawnMask(mask)) showDrawn(mask);
  else await refreshSelectedLocalMaskOverlay();
}

export async function patchSelectedManualMask(mask: ManualMask) {
  if (!takes(mask)) return;
  if (isDrawing()) {
    replaceMask(mask);
    if (isDrawnMask(mask)) showDrawn(mask);
    await finishGesture();
    return;
  }
  const localAdjustments = layersWith(state.selectedLocalLayerId, (layer) => ({
    ...layer,
    manualMask: mask,
  }))!;
  const frame = changeEditAsStep({ params: { ...state.params!, localAdjustments } });
  await Promise.all([refreshSelectedLocalMaskOverlay(), frame]);
}

const selectedMask = () => selectedStoredLayer()?.manualMask;

/** Gradients are smooth: the browser enlarges them well. */
const GRADIENT_LONG_EDGE = MASK_LONG_EDGE / 2;

function newPlane(longEdge: number): MaskBytes {
  const { previewWidth, previewHeight } = state;
  const scale = longEdge / Math.max(previewWidth, previewHeight, 1);
  const width = Math.max(1, Math.round(previewWidth * scale));
  const height = Math.max(1, Math.round(previewHeight * scale));
  return { width, height, pixels: new Uint8Array(width * height) };
}

function showDrawn(mask: DrawnMask) {
  const plane = newPlane(mask.kind === 'brush' ? MASK_LONG_EDGE : GRADIENT_LONG_EDGE);
  drawMask(plane, mask);
  state.localMaskOverlay = plane;
  noteDrawnMask();
}

// --- Brush

/** The stroke under the hand, the mask that holds it, and the mask's picture. */
let live: (LiveStroke & { mask: BrushMask; plane: MaskBytes }) | null = null;

export function setBrushRadius(radius: number) {
  state.brushRadius = radius;
}

export async function appendBrushPoint(x: number, y: number, erase: boolean, newStroke: boolean) {
  const mask = selectedMask();
  if (!liveParams() || state.manualMaskMode !== 'brush' || mask?.kind !== 'brush') return;
  const at = { x, y };
  const photo = { width: state.previewWidth, height: state.previewHeight };
  // Undo or another layer may have come between.
  if (newStroke || live?.mask !== mask) return startStroke(mask, at, erase);

  const last = live.stroke.points.at(-1)!;
  const next = extendStroke(live, at, photo);
  if (next.stroke === live.stroke) return;
  // A full one goes on as the next.
  if (next.stroke.points.length > MAX_STROKE_POINTS) return startStroke(mask, last, live.stroke.erase, at);
  store({ ...mask, strokes: mask.strokes.with(-1, next.stroke) }, next, live.plane);
  paint(last, at);
}

function startStroke(mask: BrushMask, at: MaskPoint, erase: boolean, onTo?: MaskPoint) {
  if (mask.strokes.length >= MAX_BRUSH_STROKES) {
    state.syncStatusMessage = TOO_MANY_STROKES;
    return;
  }
  const plane = live?.mask === mask ? live.plane : copyOfShown(mask);
  beginGesture();
  const radius = state.brushRadius;
  const begun = beginStroke(at, radius, erase);
  store({ ...mask, radius, strokes: [...mask.strokes, begun.stroke] }, begun, plane);
  paint(at, at);
  if (onTo) void appendBrushPoint(onTo.x, onTo.y, erase, false);
}

function store(mask: BrushMask, stroke: LiveStroke, plane: MaskBytes) {
  replaceMask(mask);
  live = { ...stroke, mask, plane };
}

function copyOfShown(mask: BrushMask): MaskBytes {
  const shown = shownMask();
  if (shown) return { width: shown.width, height: shown.height, pixels: shown.pixels.slice() };
  const plane = newPlane(MASK_LONG_EDGE);
  drawMask(plane, mask);
  return plane;
}

function paint(from: MaskPoint, to: MaskPoint) {
  const { plane, stroke } = live!;
  const changed = drawLine(plane, from, to, stroke.radius, stroke.erase);
  const goesOn = state.localMaskOverlay?.pixels === plane.pixels;
  state.localMaskOverlay = { ...plane, ...(goesOn && { changed }) };
  noteDrawnMask();
}

export async function finishBrushStroke() {
  if (state.manualMaskMode === 'brush') await finishGesture();
}

// --- Gradients and ranges

/** Where the hand took hold of the picture; null once it lets go. */
export function holdGradient(at: MaskPoint | null) {
  state.manualDragStart = at;
}

/** In pixels, so that a circle ends under the pointer on a photo of any shape. */
function radialMask(centre: MaskPoint, edge: MaskPoint): ManualMask {
  const { previewWidth, previewHeight } = state;
  const away = Math.hypot((edge.x - centre.x) * previewWidth, (edge.y - centre.y) * previewHeight);
  const outer = Math.max(0.02, away / Math.max(1, Math.min(previewWidth, previewHeight)));
  return { kind: 'radial', cx: centre.x, cy: centre.y, outer, inner: 0.35 * outer };
}

export async function applyGradientDrag(x0: number, y0: number, x1: number, y1: number, isLive: boolean) {
  const tool = state.manualMaskMode;
  if (tool !== 'linear-gradient' && tool !== 'radial-gradient') return;
  const mask: ManualMask =
    tool === 'linear-gradient'
      ? { kind: 'linear', x0, y0, x1, y1 }
      : radialMask({ x: x0, y: y0 }, { x: x1, y: y1 });
  await (isLive ? patchSelectedManualMaskLive(mask) : patchSelectedManualMask(mask));
}

export async function sampleRangeAt(x: number, y: number) {
  const isRange = () => state.manualMaskMode === 'color-range' || state.manualMaskMode === 'luminance-range';
  if (!isRange()) return;
  const { hue, sat, val, luma } = await api.editor.sampleSessionPixelAt(x, y);
  if (!isRange()) return;
  await patchSelectedManualMask(
    state.manualMaskMode === 'color-range'
      ? {
          kind: 'color-range',
          hue,
          hueRange: 28,
          satMin: Math.max(0, sat - 0.25),
          satMax: 1,
          valMin: Math.max(0, val - 0.35),
          valMax: 1,
        }
      : { kind: 'luminance-range', center: luma, range: 0.18, softness: 0.35 },
  );
}
