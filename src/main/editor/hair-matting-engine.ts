import type { PersonParts } from '#shared/matte-types';
import { runModel } from '../ai/run-model';
import { fitFrame } from './findings/frames';
import { planarFrame, planeOf } from './findings/tensors';

/** More of a frame the model doesn't take. */
export const INFER_MAX_EDGE = 768;

/** The people in a frame. Holds up the event loop: it is a task of the process for models. */
export async function computePersonParts(
  onnxPath: string,
  rgb: Float32Array,
  width: number,
  height: number,
): Promise<PersonParts> {
  const image = planarFrame(await fitFrame({ rgb, width, height }, INFER_MAX_EDGE));
  const { alpha, clothing, labels } = await runModel(onnxPath, { image }, ['alpha', 'clothing', 'labels']);
  return {
    person: planeOf(alpha),
    clothing: planeOf(clothing),
    hair: planeOf(labels, 1),
    bodySkin: planeOf(labels, 2),
    faceSkin: planeOf(labels, 3),
  };
}
