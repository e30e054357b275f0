import { framePicture } from '#pellux-native';
import { compose, translation, type AffineMap } from '#shared/affine-map';
import { displayedFrame, pictureToFrame, UNIT } from '#shared/displayed-frame';
import type { EditGeometry } from '#shared/editor-types';
import type { RgbFrame } from '#shared/pixel-frames';
import {
  extractFloatRect,
  patchToDisplayedRect,
  sourceRectForDisplayedWarp,
  type PixelRect,
} from '#shared/preview-inspect-tiles';
import type { Size } from '#shared/rect';
import type { StoredRegion } from '../decode/photo-codec';
import { takeFrame } from './work-memory';

/** A photo as it is turned, straightened and cropped, in its file's own pixels, read part by part. */
export interface FramedSource extends Size {
  /** From fractions of the whole photo to the frame's pixels. */
  photoToFrame: AffineMap;
  sourceLongEdge: number;
  /** The photo that it is a part of. */
  photo: Size;
  /** The ungraded pixels of a rectangle. What lies around it, if that is told, will soon be wanted as well. */
  read(rect: PixelRect, around?: PixelRect): Promise<Float32Array>;
}

/** `regionOf` answers at least the first of two rectangles of the upright photo. */
export function framedFile(
  source: Size,
  geometry: EditGeometry,
  regionOf: (rect: PixelRect, around: PixelRect) => Promise<StoredRegion>,
): FramedSource {
  const frame = displayedFrame(source, geometry);
  const inSource = (rect: PixelRect) =>
    sourceRectForDisplayedWarp(rect, geometry, source.width, source.height);
  return {
    width: frame.width,
    height: frame.height,
    photoToFrame: pictureToFrame(frame, UNIT),
    sourceLongEdge: Math.max(source.width, source.height),
    photo: source,
    async read(rect, around = rect) {
      const { samples, width, height, toUpright } = await regionOf(inSource(rect), inSource(around));
      const toFrame = compose(toUpright, patchToDisplayedRect({ x: 0, y: 0 }, rect, source, geometry));
      const placement = { frameWidth: rect.width, frameHeight: rect.height, toFrame };
      const into = takeFrame({ length: 3 * rect.width * rect.height });
      return framePicture(samples, width, height, placement, { into, mirrored: true });
    },
  };
}

/** One that is in memory, framed already. */
export const framedPicture = ({ rgb, width, height }: RgbFrame): FramedSource => ({
  width,
  height,
  photoToFrame: { a: width, b: 0, c: 0, d: height, e: 0, f: 0 },
  sourceLongEdge: Math.max(width, height),
  photo: { width, height },
  read: async (rect) => extractFloatRect(rgb, width, height, rect),
});

/** As all stages ask for it. */
export const placementIn = (
  { width, height, photoToFrame, sourceLongEdge }: FramedSource,
  rect: PixelRect,
) => ({
  placement: {
    frameWidth: width,
    frameHeight: height,
    toFrame: translation(rect.x, rect.y),
    sourceLongEdge,
  },
  photoToBuffer: compose(photoToFrame, translation(-rect.x, -rect.y)),
});
