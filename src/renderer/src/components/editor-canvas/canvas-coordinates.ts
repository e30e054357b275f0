import { invert, mapPoint, mapRect } from '#shared/affine-map';
import { displayedFrame, pictureToFrame, UNIT } from '#shared/displayed-frame';
import type { Point, Rect } from '#shared/rect';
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
