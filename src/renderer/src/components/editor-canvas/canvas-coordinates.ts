import { invert, mapPoint, mapRect } from '#shared/affine-map';
import { displayedFrame, pictureToFrame, UNIT } from '#shared/displayed-frame';
import { mapLensDestToSource } from '#shared/inspect-lens-coords';
import type { Point, Rect, Size } from '#shared/rect';
import { clampUnit } from '../../lib/compare-viewport';
import type { FrameView } from './frame-view';

/** Where a rectangle of the picture (in its fractions) lies on the painted frame (in its fractions). */
export function pictureRectOnFrame(view: FrameView, rect: Rect): Rect {
  const toFrame = pictureToFrame(displayedFrame(view.picture, view.geometry), UNIT, UNIT);
  const { width, height } = mapRect(toFrame, rect);
  const middle = { x: rect.x + rect.width / 2, y: rect.y + rect.height / 2 };
  const { x, y } = pictureToShown(view, UNIT)(middle);
  return { x: x - width / 2, y: y - height / 2, width, height };
}

type PlaceMap = (place: Point) => Point;

/** From the frame, of that size on screen, to the fractions of the picture that it shows there. */
export function frameToPicture({ picture, geometry, lens }: FrameView, shown: Size): PlaceMap {
  const frame = displayedFrame(picture, geometry);
  const toPicture = invert(pictureToFrame(frame, UNIT, shown));
  if (!lens) return (place) => mapPoint(toPicture, place);
  const [across, down] = [shown.width / frame.width, shown.height / frame.height];
  return ({ x, y }) => {
    // Pixels have their centres at whole numbers there.
    const from = mapLensDestToSource(x / across - 0.5, y / down - 0.5, frame.width, frame.height, lens);
    return mapPoint(toPicture, { x: (from.x + 0.5) * across, y: (from.y + 0.5) * down });
  };
}

/** The bend is slight: each step comes some ten times closer. */
const LENS_STEPS = 8;

/** The way back. */
export function pictureToShown(view: FrameView, shown: Size): PlaceMap {
  const toFrame = pictureToFrame(displayedFrame(view.picture, view.geometry), UNIT, shown);
  if (!view.lens) return (point) => mapPoint(toFrame, point);
  const back = frameToPicture(view, shown);
  return (point) => {
    const target = mapPoint(toFrame, point);
    const place = { ...target };
    for (let step = 0; step < LENS_STEPS; step++) {
      const { x, y } = mapPoint(toFrame, back(place));
      place.x += target.x - x;
      place.y += target.y - y;
    }
    return place;
  };
}

/** The point of the picture, in its fractions, that the canvas shows under the pointer. */
export function canvasEventToNorm(
  { clientX, clientY }: { clientX: number; clientY: number },
  canvasBox: Rect,
  view: FrameView,
): Point | null {
  if (canvasBox.width <= 0 || canvasBox.height <= 0) return null;
  const place = { x: clientX - canvasBox.x, y: clientY - canvasBox.y };
  const { x, y } = frameToPicture(view, canvasBox)(place);
  return { x: clampUnit(x), y: clampUnit(y) };
}

/** The length on screen of the whole picture's shorter edge, whatever part of it is shown. */
export function shorterEdgeOnFrame({ picture, geometry }: FrameView, shown: Size): number {
  const { a, b, c, d } = pictureToFrame(displayedFrame(picture, geometry), UNIT, shown);
  return Math.min(Math.hypot(a, b), Math.hypot(c, d));
}
