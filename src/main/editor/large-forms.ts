import { findLargeForms } from '#pellux-native';
import { scaling } from '#shared/affine-map';
import type { LargeForms } from '#shared/color-grade-types';
import { UNIT } from '#shared/displayed-frame';
import type { RgbFrame } from '#shared/pixel-frames';
import type { Samples } from './decode/photo-codec';
import { fitFrame } from './findings/frames';
import { photoIn } from './stages/stage';

/** Along the photo's long edge. */
const CELLS = 400;

/** Of a buffer before any tool. Cells are as large in any part of a photo. */
export async function formsIn(
  frame: RgbFrame | Samples,
  photoToBuffer = scaling(UNIT, frame),
): Promise<LargeForms> {
  const photo = photoIn(photoToBuffer);
  const share = Math.max(frame.width, frame.height) / Math.max(photo.width, photo.height);
  const { rgb, width, height } = await fitFrame(frame, Math.max(1, Math.round(CELLS * share)));
  return { data: await findLargeForms(rgb, width, height), width, height, ofBuffer: true };
}

const known = new WeakMap<Float32Array, Promise<LargeForms>>();

/** Of a whole photo, whose pixels stay as they are: good for every part of it. */
export function formsOfPhoto(photo: RgbFrame): Promise<LargeForms> {
  const found = known.get(photo.rgb) ?? formsIn(photo).then((forms) => ({ ...forms, ofBuffer: false }));
  known.set(photo.rgb, found);
  return found;
}
