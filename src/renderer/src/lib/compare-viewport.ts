import { clamp } from '#shared/clamp';
import type { Point, Size } from '#shared/rect';

/** The geometry of zooming and scrolling the preview, alone or in two panes that scroll together. */

export interface ScrollPosition {
  left: number;
  top: number;
}

export interface ScrollView {
  scrollLeft: number;
  scrollTop: number;
  clientWidth: number;
  clientHeight: number;
}

/** In "center-gutter" half a pane of room lies around the picture: offsets name the point in the middle. */
export type ViewportLayout = 'standard' | 'center-gutter';

/** Never larger than the source. */
export function containedSize(source: Size, viewport: Size): Size {
  if (source.width <= 0 || source.height <= 0) return { width: 0, height: 0 };
  if (viewport.width <= 0 || viewport.height <= 0) return { width: source.width, height: source.height };
  const scale = Math.min(1, viewport.width / source.width, viewport.height / source.height);
  return {
    width: Math.max(1, Math.round(source.width * scale)),
    height: Math.max(1, Math.round(source.height * scale)),
  };
}

export function computeSideBySideFitSize(native: Size, stage: Size): Size {
  return containedSize(native, { width: stage.width / 2, height: stage.height });
}

export interface SideBySidePanLayout {
  surfaceSize: Size;
  /** The picture's corner on the surface. */
  contentOrigin: Point;
  centeredScroll: ScrollPosition;
  maxScroll: ScrollPosition;
}

/** Zoomed, every point of the picture can come to the middle of the pane; fitted, it stands there whole. */
export function computeSideBySidePanLayout(
  content: Size,
  pane: Size,
  zoomMode: 'fit' | 'custom',
): SideBySidePanLayout {
  if (zoomMode === 'fit') {
    return {
      surfaceSize: { width: pane.width, height: pane.height },
      contentOrigin: {
        x: Math.max(0, (pane.width - content.width) / 2),
        y: Math.max(0, (pane.height - content.height) / 2),
      },
      centeredScroll: { left: 0, top: 0 },
      maxScroll: { left: 0, top: 0 },
    };
  }
  return {
    surfaceSize: { width: content.width + pane.width, height: content.height + pane.height },
    contentOrigin: { x: pane.width / 2, y: pane.height / 2 },
    centeredScroll: { left: content.width / 2, top: content.height / 2 },
    maxScroll: { left: content.width, top: content.height },
  };
}

export interface PaneSpan {
  left: number;
  right: number;
}

export function pickSideBySideAnchorSide(clientX: number, left: PaneSpan, right: PaneSpan): 'left' | 'right' {
  if (clientX >= left.left && clientX <= left.right) return 'left';
  if (clientX >= right.left && clientX <= right.right) return 'right';
  const distance = (span: PaneSpan) => Math.abs(clientX - (span.left + span.right) / 2);
  return distance(left) <= distance(right) ? 'left' : 'right';
}

const WHEEL_PERCENT_PER_PX = 0.15;
const MAX_WHEEL_STEP = 12;

export interface WheelZoomInput {
  zoomMode: 'fit' | 'custom';
  zoomPercent: number;
  /** Screen pixels for each pixel of the picture. */
  displayScale: number;
  deltaY: number;
  minPercent?: number;
  maxPercent?: number;
}

/** The first step out of "fit" starts from the size on screen. */
export function computeWheelZoomPercent({
  zoomMode,
  zoomPercent,
  displayScale,
  deltaY,
  minPercent = 10,
  maxPercent = 400,
}: WheelZoomInput): number {
  const fitted = zoomMode === 'fit' && Number.isFinite(displayScale) && displayScale > 0;
  const step = clamp(-deltaY * WHEEL_PERCENT_PER_PX, -MAX_WHEEL_STEP, MAX_WHEEL_STEP);
  return clamp((fitted ? displayScale * 100 : zoomPercent) + step, minPercent, maxPercent);
}

/** Brings the point that was under the pointer back under it; the scroll box clamps. */
export function anchoredScrollPosition(input: {
  current: ScrollPosition;
  pointerClient: Point;
  renderedAnchorClient: Point;
}): ScrollPosition {
  const { current, pointerClient, renderedAnchorClient } = input;
  return {
    left: current.left + renderedAnchorClient.x - pointerClient.x,
    top: current.top + renderedAnchorClient.y - pointerClient.y,
  };
}

export function clampUnit(value: number): number {
  return Number.isFinite(value) ? clamp(value, 0, 1) : 0.5;
}

/** As fractions of the content. */
export function readViewportImageCenter(view: ScrollView, content: Size, layout: ViewportLayout): Point {
  if (content.width <= 0 || content.height <= 0) return { x: 0.5, y: 0.5 };
  const half = layout === 'standard' ? 0.5 : 0;
  return {
    x: clampUnit((view.scrollLeft + half * view.clientWidth) / content.width),
    y: clampUnit((view.scrollTop + half * view.clientHeight) / content.height),
  };
}

export function scrollForViewportImageCenter(
  center: Point,
  content: Size,
  viewport: Size,
  layout: ViewportLayout,
): ScrollPosition {
  if (content.width <= 0 || content.height <= 0) return { left: 0, top: 0 };
  const x = clampUnit(center.x) * content.width;
  const y = clampUnit(center.y) * content.height;
  if (layout === 'center-gutter') return { left: x, top: y };
  const place = (at: number, length: number, visible: number) =>
    Math.max(0, Math.min(at - visible / 2, length - visible));
  return {
    left: place(x, content.width, viewport.width),
    top: place(y, content.height, viewport.height),
  };
}

/** For a viewport that takes another size: the same point of the picture stays in its middle. */
export function remapViewportCenter(view: ScrollView, content: Size, next: Size): ScrollPosition {
  const center = readViewportImageCenter(view, content, 'standard');
  return scrollForViewportImageCenter(center, content, next, 'standard');
}
