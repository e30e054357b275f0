import { compose, scaling, type AffineMap } from './affine-map';
import { clamp } from './clamp';
import { fixedRatioOf, rotatedDimensions, type CropRect, type EditGeometry } from './editor-types';
import type { Rect, Size } from './rect';

/**
 * How the decoded picture becomes the frame on show: quarter turn, straightening, crop, in that order.
 * Canvas, render requests, inspect tiles and export all take it from here, so that the file matches the screen.
 *
 * Coordinates are distances from the top-left corner, not pixel numbers: pixel (i, j) covers i to i + 1 by
 * j to j + 1 and has its centre at (i + 0.5, j + 0.5). Code that reads or writes single pixels maps their
 * centres; between two sizes of the same picture there is then nothing but a scale.
 */

/** As the size of a picture or a frame, it stands for fractions 0..1 of it. */
export const UNIT: Readonly<Size> = { width: 1, height: 1 };

/** Width and height are whole pixels, the same that an export of the picture has. */
export interface DisplayedFrame extends Size {
  /** Size of the picture before turn and crop. */
  picture: Size;
  /** From the picture's pixels to the frame's. */
  fromPicture: AffineMap;
}

/** The geometry's crop counts as it stands: pass null for one that is not committed. */
export function displayedFrame(
  picture: Size,
  { rotation, straightenDeg = 0, crop, aspectPreset }: EditGeometry,
): DisplayedFrame {
  const { width, height } = picture;
  const box = rotatedDimensions(width, height, rotation, straightenDeg);
  const ratio = crop && fixedRatioOf(aspectPreset);
  const cropped = croppedPixelRect(box.width, box.height, crop);
  const cut = ratio ? trueToRatio(cropped, ratio) : cropped;

  // A quarter turn's sine and cosine are whole numbers, so that it moves pixels exactly onto pixels.
  const turnCos = rotation === 0 ? 1 : rotation === 180 ? -1 : 0;
  const turnSin = rotation === 90 ? 1 : rotation === 270 ? -1 : 0;
  const angle = (straightenDeg * Math.PI) / 180;
  const cos = turnCos * Math.cos(angle) - turnSin * Math.sin(angle);
  const sin = turnSin * Math.cos(angle) + turnCos * Math.sin(angle);

  return {
    width: cut.width,
    height: cut.height,
    picture: { width, height },
    fromPicture: {
      a: cos,
      b: sin,
      c: -sin,
      d: cos,
      // The picture's centre comes to the centre of the box.
      e: box.width / 2 - cut.x - (cos * width - sin * height) / 2,
      f: box.height / 2 - cut.y - (sin * width + cos * height) / 2,
    },
  };
}

/** The crop in whole pixels of the turned and straightened frame: inside it, and never empty. */
export function croppedPixelRect(frameWidth: number, frameHeight: number, crop: CropRect | null): Rect {
  if (!crop) return { x: 0, y: 0, width: frameWidth, height: frameHeight };
  const x = clamp(Math.round(crop.x * frameWidth), 0, frameWidth - 1);
  const y = clamp(Math.round(crop.y * frameHeight), 0, frameHeight - 1);
  return {
    x,
    y,
    width: clamp(Math.round(crop.width * frameWidth), 1, frameWidth - x),
    height: clamp(Math.round(crop.height * frameHeight), 1, frameHeight - y),
  };
}

/** More than the rounded sides of a small preview can put a crop out of its ratio. */
const RATIO_SLIP = 0.01;

/**
 * The crop was drawn over a preview, whose sides are rounded: on the photo's own pixels a square would come out
 * some pixels wider than high. A crop that is far from the ratio came from a photo of another shape and stays.
 */
function trueToRatio(cut: Rect, ratio: number): Rect {
  const width = cut.height * ratio;
  if (Math.abs(cut.width / width - 1) > RATIO_SLIP) return cut;
  return cut.width > width
    ? { ...cut, width: Math.round(width) }
    : { ...cut, height: Math.round(cut.width / ratio) };
}

/**
 * The same way between other sizes: from a drag frame, a mask or fractions (`UNIT`) of the whole picture, to
 * the frame as a canvas or a box on screen shows it, or to its fractions.
 */
export function pictureToFrame(
  frame: DisplayedFrame,
  picture: Size = frame.picture,
  shown: Size = frame,
): AffineMap {
  return compose(scaling(picture, frame.picture), frame.fromPicture, scaling(frame, shown));
}

/** The whole pixels that a rectangle touches, cut at the picture's edges but never none. */
export function touchedPixels({ x, y, width, height }: Rect, picture: Size): Rect {
  const left = clamp(Math.floor(x), 0, picture.width - 1);
  const top = clamp(Math.floor(y), 0, picture.height - 1);
  return {
    x: left,
    y: top,
    width: clamp(Math.ceil(x + width), left + 1, picture.width) - left,
    height: clamp(Math.ceil(y + height), top + 1, picture.height) - top,
  };
}
