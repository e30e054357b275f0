import { framePicture } from '#pellux-native';
import type { FramePlacement } from '#shared/color-grade-types';
import { displayedFrame } from '#shared/displayed-frame';
import { defaultGeometry, type CropRect, type EditGeometry, type Rotation } from '#shared/editor-types';
import type { RgbFrame } from '#shared/pixel-frames';
import type { Size } from '#shared/rect';

/** The picture as the user framed it: turned, straightened, cropped. Without any of it, the very buffer given. */
export function applyGeometry(
  rgb: Float32Array,
  width: number,
  height: number,
  geometry: EditGeometry,
): RgbFrame {
  const { rotation, straightenDeg, crop } = geometry;
  if (rotation === 0 && !straightenDeg && !crop) return { rgb, width, height };
  const placement = placementOf({ width, height }, geometry);
  return {
    rgb: framePicture(rgb, width, height, placement, { atOnce: true }),
    width: placement.frameWidth,
    height: placement.frameHeight,
  };
}

/** Where the whole picture lies in the frame that the user chose. */
export function placementOf(picture: Size, geometry: EditGeometry): FramePlacement {
  const { width, height, fromPicture } = displayedFrame(picture, geometry);
  const sourceLongEdge = Math.max(picture.width, picture.height);
  return { frameWidth: width, frameHeight: height, toFrame: fromPicture, sourceLongEdge };
}

export const rotateRgb = (rgb: Float32Array, width: number, height: number, rotation: Rotation) =>
  applyGeometry(rgb, width, height, { ...defaultGeometry(), rotation });

export const cropRgb = (rgb: Float32Array, width: number, height: number, crop: CropRect) =>
  applyGeometry(rgb, width, height, { ...defaultGeometry(), crop });
