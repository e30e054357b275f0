import { invert, mapPoint, mapRect } from '#shared/affine-map';
import { displayedFrame, pictureToFrame, UNIT } from '#shared/displayed-frame';
import type { Point, Rect, Size } from '#shared/rect';
import { clampUnit } from '../../lib/compare-viewport';
import type { FrameView } from './frame-view';

/** Where a rectangle of the picture (in its fractions) lies on the painted frame (in its fractions). */
export function pictureRectOnFrame({ picture, geometry }: FrameView, rect: Rect): Rect {
  return mapRect(pictureToFrame(displayedFrame(picture, geometry), UNIT, UNIT), rect);
}

/** The point of the picture, in its fractions, that the canvas shows under the pointer. */
export function canvasEventToNorm(
  { clientX, clientY }: { clientX: number; clientY: number },
  canvasBox: Rect,
  { picture, geometry }: FrameView,
): Point | null {
  if (canvasBox.width <= 0 || canvasBox.height <= 0) return null;
  const toPicture = invert(pictureToFrame(displayedFrame(picture, geometry), UNIT, canvasBox));
  const { x, y } = mapPoint(toPicture, { x: clientX - canvasBox.x, y: clientY - canvasBox.y });
  return { x: clampUnit(x), y: clampUnit(y) };
}

/** Where the canvas, of that size on screen, shows a point of the picture. */
export function pointOnFrame({ picture, geometry }: FrameView, shown: Size, point: Point): Point {
  return mapPoint(pictureToFrame(displayedFrame(picture, geometry), UNIT, shown), point);
}

/** The length on screen of the whole picture's shorter edge, whatever part of it is shown. */
export function shorterEdgeOnFrame({ picture, geometry }: FrameView, shown: Size): number {
  const { a, b, c, d } = pictureToFrame(displayedFrame(picture, geometry), UNIT, shown);
  return Math.min(Math.hypot(a, b), Math.hypot(c, d));
}
