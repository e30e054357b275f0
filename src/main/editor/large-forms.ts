import { findLargeForms } from '#pellux-native';
import { scaling } from '#shared/affine-map';
import type { LargeForms } from '#shared/color-grade-types';
import { UNIT } from '#shared/displayed-frame';
import type { RgbFrame } from '#shared/pixel-frames';
import type { Size } from '#shared/rect';
import { computeDragProxySize } from './drag-proxy';
import { photoIn } from './stages/stage';

/** Along the photo's long edge. */
const CELLS = 400;

/** How many a buffer has: they are as large in any part of a photo. */
export function formCells(buffer: Size, photoToBuffer = scaling(UNIT, buffer)): Size {
  const photo = photoIn(photoToBuffer);
  const share = Math.max(buffer.width, buffer.height) / Math.max(photo.width, photo.height);
  const { width, height } = computeDragProxySize(
    buffer.width,
    buffer.height,
    Math.max(1, Math.round(CELLS * share)),
  );
  return { width, height };
}

const known = new WeakMap<Float32Array, Promise<LargeForms>>();

/** Of a whole photo, whose pixels stay as they are: good for every part of it. */
export function formsOfPhoto(photo: RgbFrame): Promise<LargeForms> {
  const found = known.get(photo.rgb) ?? formsIn(photo);
  known.set(photo.rgb, found);
  return found;
}

async function formsIn({ rgb, width, height }: RgbFrame): Promise<LargeForms> {
  const cells = formCells({ width, height });
  return { data: await findLargeForms(rgb, width, height, cells.width, cells.height), ...cells };
}
