import { shrinkPicture } from '#pellux-native';
import { compose, invert, mapRect, scaling, translation, type AffineMap } from '#shared/affine-map';
import { clamp } from '#shared/clamp';
import { displayedFrame, UNIT } from '#shared/displayed-frame';
import { defaultGeometry, type EditGeometry } from '#shared/editor-types';
import type { RgbFrame } from '#shared/pixel-frames';
import { grown, longEdge, type Rect, type Size } from '#shared/rect';
import { computeDragProxySize, DRAG_PROXY_LONG_EDGE } from '../drag-proxy';

/** The small picture from which the frames that follow the hand are rendered. */
export interface DragPicture {
  /** The pixels of the whole one which it shows. */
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
  // On screen a crop's edges lie between the pixels of this small picture.
  return wholePixels(grown(part, around + 1), picture);
}

/** As many wherever the part lies: memory for frames of another size costs the first one its time. */
function wholePixels(part: Rect, picture: Size): Rect {
  const [width, height] = [
    Math.min(picture.width, Math.ceil(part.width - 1e-6) + 1),
    Math.min(picture.height, Math.ceil(part.height - 1e-6) + 1),
  ];
  return {
    x: clamp(Math.floor(part.x), 0, picture.width - width),
    y: clamp(Math.floor(part.y), 0, picture.height - height),
    width,
    height,
  };
}

export async function dragPictureOf({ rgb, width, height }: RgbFrame, area: Rect): Promise<DragPicture> {
  const { scale, ...size } = computeDragProxySize(area.width, area.height, DRAG_PROXY_LONG_EDGE);
  const isWhole = area.width === width && area.height === height;
  const small =
    scale === 1 && isWhole
      ? rgb
      : await shrinkPicture(rgb, width, height, size.width, size.height, undefined, area);
  return { area, frame: { ...size, rgb: small } };
}

/** From its pixels to those of the picture that it was made from. */
export const toWholePicture = ({ frame, area }: DragPicture): AffineMap =>
  compose(scaling(frame, area), translation(area.x, area.y));
