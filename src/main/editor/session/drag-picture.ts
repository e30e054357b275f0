import { framePicture } from '#pellux-native';
import { compose, invert, mapRect, scaling, translation, type AffineMap } from '#shared/affine-map';
import { displayedFrame, touchedPixels, UNIT } from '#shared/displayed-frame';
import { defaultGeometry, type EditGeometry } from '#shared/editor-types';
import type { RgbFrame } from '#shared/pixel-frames';
import { grown, longEdge, type Rect, type Size } from '#shared/rect';
import { buildDragProxyFromRgb } from '../drag-proxy';

/** The small picture from which the frames that follow the hand are rendered. */
export interface DragPicture {
  of: Float32Array;
  /** The pixels of that one which it shows. */
  area: Rect;
  frame: RgbFrame;
}

/** What lies around the part on screen is taken in steps: a tool that looks a little further finds it there. */
const STEPS_AROUND = 8;
/** Of the picture's length: a longer part would look no sharper than the whole. */
const LONGEST_PART = 0.8;

/**
 * The part of the picture that the hand works on: what is on screen, and what the edit looks at beside that. `view` tells
 * how much of the turned and cropped frame is on screen, in its fractions.
 */
export function areaOnScreen(
  picture: Size,
  view: Rect | undefined,
  geometry: EditGeometry = defaultGeometry(),
  reachFrom: (part: Rect) => number,
): Rect {
  const whole = { x: 0, y: 0, width: picture.width, height: picture.height };
  if (!view) return whole;
  const frame = displayedFrame(picture, geometry);
  const part = mapRect(invert(frame.fromPicture), mapRect(scaling(UNIT, frame), view));
  const isWorthwhile = (area: Rect) => longEdge(area) <= LONGEST_PART * longEdge(picture);
  if (!isWorthwhile(part)) return whole;
  const step = longEdge(part) / STEPS_AROUND;
  const around = step * Math.ceil(reachFrom(part) / step);
  if (!isWorthwhile(grown(part, around))) return whole;
  return touchedPixels(grown(part, around), picture);
}

export function dragPictureOf({ rgb, width, height }: RgbFrame, area: Rect): DragPicture {
  if (area.width === width && area.height === height)
    return { of: rgb, area, frame: buildDragProxyFromRgb(rgb, width, height) };
  const placement = {
    frameWidth: area.width,
    frameHeight: area.height,
    toFrame: translation(-area.x, -area.y),
  };
  const part = framePicture(rgb, width, height, placement, { atOnce: true });
  return { of: rgb, area, frame: buildDragProxyFromRgb(part, area.width, area.height) };
}

/** From its pixels to those of the picture that it was made from. */
export const toWholePicture = ({ frame, area }: DragPicture): AffineMap =>
  compose(scaling(frame, area), translation(area.x, area.y));
