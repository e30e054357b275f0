import { clamp } from './clamp';
import type { EditGeometry } from './editor-types';
import { inspectBindRevision } from './inspect-grade-cache-key';
import {
  classifyInspectGrade,
  INSPECT_FEATURES,
  inspectLocalLayersCanReuseGlobalMask,
  usesInspectFeature,
  type InspectGradeKind,
} from './inspect-grade-classify';
import { extractLocalAdjustments, type LocalMaskProviderId } from './local-adjustment';
import type { PackedPixels } from './packed-pixels';
import { isRawFile } from './photo-files';
import { inspectDisplayedLongEdge, shouldRequestInspectTiles, type PixelRect } from './preview-inspect-tiles';
import { getPreviewFeatureFlags, zoomDisplayFactor, type PreviewFeatureFlags } from './preview-quality';
import type { ProcessParams } from './process-params';
import type { Rect, Size } from './rect';

/** What the canvas shows of the photo, for planning its detail at high zoom. */
export interface InspectOverlayView {
  /** Of the main scroll pane, in layout pixels, as the next three. */
  scrollLeft: number;
  scrollTop: number;
  viewWidth: number;
  viewHeight: number;
  /** The pane's longer side in device pixels. */
  physicalStageEdge: number;
  /** The preview as turned, straightened and cropped. */
  previewDisplay: Size;
  /** How large the canvas shows that, which a fitted picture has no other figure for. */
  shownPercent?: number;
  memoryPressure: boolean;
  compareEnabled: boolean;
  /** The crop tool is open. */
  cropUi: boolean;
}

/** The visible part of the open photo, to be graded from its file. */
export interface InspectViewportRequest {
  sourcePath: string;
  /** In pixels of the displayed preview frame. */
  viewport: PixelRect;
  params: ProcessParams;
  /** The crop only when the view shows the picture cropped. */
  geometry: EditGeometry;
  /** The displayed preview frame. */
  previewSize: Size;
}

export type InspectViewportResult =
  | {
      ok: true;
      /** Interleaved, sRGB-encoded: the viewport alone, in pixels of the displayed source frame. */
      rgb: Float32Array;
      width: number;
      height: number;
      originX: number;
      originY: number;
      kind: Exclude<InspectGradeKind, 'full-frame'>;
      tileCount: number;
    }
  | { ok: false; reason: 'full-frame'; kind: InspectGradeKind }
  | {
      ok: false;
      reason: 'flag-off' | 'memory-pressure' | 'working-set' | 'raw-full-frame' | 'source-fits-preview';
    };

/** As the page asks for it: never more pixels come back than the screen has for them. */
export interface SentInspectRequest extends InspectViewportRequest {
  /** How many pixels of the screen, along a side, show one of the preview. */
  screenScale: number;
  /** What the page has looked for in vain: a photo without people is not kept waiting for them. */
  notFound: readonly ('faces' | 'pose')[];
}

/** As it crosses the bridge, which takes longer than all that is left to do with it there. */
export type SentInspectResult =
  | (Omit<InspectOverlayFrame, 'rgba'> & { ok: true; packed: PackedPixels })
  | Exclude<InspectViewportResult, { ok: true }>;

/** A sharp piece of the picture that lies over the preview. */
export interface InspectOverlayFrame {
  rgba: Uint8ClampedArray<ArrayBuffer>;
  width: number;
  height: number;
  /** Where it belongs, in preview pixels: its own may begin and end between those. */
  previewViewport: Rect;
}

const MIN_VIEWPORT_SIDE = 8;
const MIN_SCALE = 0.01;

/** A RAW file has no part that could be developed alone. */
export const inspectSourceAllowsRegionDecode = (sourcePath: string): boolean => !isRawFile(sourcePath);

interface InspectPresentInput {
  flags?: Readonly<PreviewFeatureFlags>;
  zoomMode: 'fit' | 'custom';
  zoomPercent: number;
  physicalStageEdge: number;
  previewLongEdge: number;
  sourceLongEdge?: number;
  params?: Partial<ProcessParams> | null;
  memoryPressure?: boolean;
  compareEnabled?: boolean;
  sourcePath?: string | null;
  cropUi?: boolean;
}

/** Whether the view could show more than the preview holds. */
export function shouldPresentInspectOverlay(input: InspectPresentInput): boolean {
  const { flags = getPreviewFeatureFlags(), sourcePath, zoomPercent, physicalStageEdge } = input;
  if (!flags.previewInspectTiles || input.memoryPressure || input.compareEnabled || input.cropUi)
    return false;
  if (sourcePath && !inspectSourceAllowsRegionDecode(sourcePath)) return false;
  if (input.zoomMode !== 'custom' || !mayBeOnTiles(input.params ?? {})) return false;
  return shouldRequestInspectTiles({
    flags,
    displayNeed: Math.round(physicalStageEdge * zoomDisplayFactor(zoomPercent, 'custom')),
    fullFrameLongEdge: input.previewLongEdge,
    sourceLongEdge: input.sourceLongEdge ?? 0,
  });
}

/** Whether the tiles can carry each part of the edit, the main process knows: here all of them may. */
function mayBeOnTiles(params: Partial<ProcessParams>): boolean {
  const plans = INSPECT_FEATURES.map((feature) => [feature, usesInspectFeature(feature, params)]);
  const kind = classifyInspectGrade({
    params,
    globalMasks: inspectLocalLayersCanReuseGlobalMask(params),
    planLocalTiles: extractLocalAdjustments(params).some(({ enabled }) => enabled),
    ...Object.fromEntries(plans),
  });
  return kind !== 'full-frame';
}

export interface InspectPlanInput extends InspectPresentInput {
  geometry: EditGeometry;
  previewDisplay: Size;
  scroll: Pick<InspectOverlayView, 'scrollLeft' | 'scrollTop' | 'viewWidth' | 'viewHeight'>;
  /** These two 0 until they are known. */
  sourceWidth?: number;
  sourceHeight?: number;
  cropCommitted?: boolean;
  params?: ProcessParams | null;
}

/** Null when the preview shows all that can be seen, or a part of the file can't show it. */
export function planInspectOverlayRequest(input: InspectPlanInput): InspectViewportRequest | null {
  const { sourcePath, params, previewDisplay, sourceWidth = 0, sourceHeight = 0 } = input;
  if (!sourcePath || !params || !(previewDisplay.width > 0 && previewDisplay.height > 0)) return null;
  const geometry = inspectPlanningGeometry(input.geometry, input);
  const sourceLongEdge =
    inspectDisplayedLongEdge({ sourceWidth, sourceHeight, geometry }) || input.sourceLongEdge;
  if (!shouldPresentInspectOverlay({ ...input, sourceLongEdge })) return null;
  const viewport = visiblePreviewRectFromScroll({
    ...input.scroll,
    zoomPercent: input.zoomPercent,
    previewWidth: previewDisplay.width,
    previewHeight: previewDisplay.height,
  });
  if (Math.min(viewport.width, viewport.height) < MIN_VIEWPORT_SIDE) return null;
  return { sourcePath, viewport, params, geometry, previewSize: previewDisplay };
}

/** Without a crop that is still being drawn. */
export const inspectPlanningGeometry = (
  geometry: EditGeometry,
  { cropCommitted, cropUi }: { cropCommitted?: boolean; cropUi?: boolean },
): EditGeometry => (cropCommitted && !cropUi ? geometry : { ...geometry, crop: null });

export function visiblePreviewRectFromScroll(input: {
  scrollLeft: number;
  scrollTop: number;
  viewWidth: number;
  viewHeight: number;
  zoomPercent: number;
  previewWidth: number;
  previewHeight: number;
}): PixelRect {
  const scale = Math.max(MIN_SCALE, input.zoomPercent / 100);
  const x = Math.max(0, input.scrollLeft / scale);
  const y = Math.max(0, input.scrollTop / scale);
  const shown = (view: number, start: number, length: number) =>
    Math.min(Math.max(1, view / scale), Math.max(0, length - start));
  return {
    x: Math.round(x),
    y: Math.round(y),
    width: Math.round(shown(input.viewWidth, x, input.previewWidth)),
    height: Math.round(shown(input.viewHeight, y, input.previewHeight)),
  };
}

/** In layout pixels of the zoomed preview. */
export function inspectOverlayCssRect({ x, y, width, height }: Rect, zoomPercent: number): Rect {
  const scale = Math.max(MIN_SCALE, zoomPercent / 100);
  return { x: x * scale, y: y * scale, width: width * scale, height: height * scale };
}

export function scalePixelRect(rect: PixelRect, from: Size, to: Size): PixelRect {
  const [acrossScale, downScale] = [to.width / from.width, to.height / from.height];
  const ends = (start: number, length: number, scale: number, limit: number) =>
    [start, start + length].map((end) => clamp(Math.round(end * scale), 0, limit));
  const [left, right] = ends(rect.x, rect.width, acrossScale, to.width);
  const [top, bottom] = ends(rect.y, rect.height, downScale, to.height);
  return { x: left, y: top, width: right - left, height: bottom - top };
}

/** A part of a float frame in bytes. */
export function extractRgbaViewport(
  rgb: Float32Array,
  width: number,
  height: number,
  viewport: PixelRect,
): InspectOverlayFrame {
  const x = clamp(viewport.x, 0, width);
  const y = clamp(viewport.y, 0, height);
  const part = {
    x,
    y,
    width: clamp(viewport.width, 0, width - x),
    height: clamp(viewport.height, 0, height - y),
  };
  const rgba = new Uint8ClampedArray(4 * part.width * part.height).fill(255);
  for (let row = 0, to = 0; row < part.height; row++) {
    let from = 3 * ((y + row) * width + x);
    for (let column = 0; column < part.width; column++, to += 4, from += 3) {
      for (let channel = 0; channel < 3; channel++) {
        rgba[to + channel] = Math.floor(clamp(rgb[from + channel], 0, 1) * 255 + 0.5);
      }
    }
  }
  return { rgba, width: part.width, height: part.height, previewViewport: part };
}

// --- When to ask again

/** Another one when the frame on show has other edges. */
export function inspectOverlayGeometryToken(geometry: EditGeometry, cropUi = false): string {
  const { rotation, straightenDeg = 0, crop } = geometry;
  const part = crop ? [crop.x, crop.y, crop.width, crop.height].join() : 'full';
  return [rotation, straightenDeg, part, cropUi ? 'ui' : 'live'].join('|');
}

export const inspectOverlayBindToken = (portrait: {
  faceCount?: number;
  skinReady?: boolean;
  poseReady?: boolean;
}): string =>
  inspectBindRevision({
    faceCount: portrait.faceCount,
    hasSkin: portrait.skinReady,
    hasPose: portrait.poseReady,
  });

/** Their masks come from what was found in the photo. */
export const BIND_LOCAL_PROVIDERS: ReadonlySet<LocalMaskProviderId> = new Set([
  'lips',
  'iris',
  'face-skin',
  'subject',
  'background',
  'sky',
  'all-skin',
  'sam',
] as const);

export const inspectOverlayNeedsSessionBind = (params: Partial<ProcessParams>): boolean =>
  INSPECT_FEATURES.some((feature) => usesInspectFeature(feature, params)) ||
  extractLocalAdjustments(params).some(
    ({ enabled, providerId }) => enabled && BIND_LOCAL_PROVIDERS.has(providerId),
  );

export const shouldResyncInspectOverlayOnBind = (change: {
  prevToken: string;
  nextToken: string;
  params: Partial<ProcessParams>;
}): boolean => change.prevToken !== change.nextToken && inspectOverlayNeedsSessionBind(change.params);
