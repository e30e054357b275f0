import type { MattePlane, PersonParts } from '#shared/matte-types';
import { runModel } from '../ai/run-model';
import { fitFrame } from './findings/frames';
import { planarFrame, planeOf } from './findings/tensors';

/** More of a frame the model doesn't take. */
export const INFER_MAX_EDGE = 768;

/**
 * The people in a frame, and what each place shows of them. Holds up the event loop, as all here do: it is a task of
 * the process for models.
 */
export async function computePersonParts(
  onnxPath: string,
  rgb: Float32Array,
  width: number,
  height: number,
): Promise<PersonParts> {
  const outputs = ['alpha', 'clothing', 'labels'] as const;
  const { alpha, clothing, labels } = await look(onnxPath, rgb, width, height, outputs);
  return {
    person: planeOf(alpha),
    clothing: planeOf(clothing),
    hair: planeOf(labels, 1),
    bodySkin: planeOf(labels, 2),
    faceSkin: planeOf(labels, 3),
  };
}

/** The people alone. */
export const computeHairMatte = async (
  onnxPath: string,
  rgb: Float32Array,
  width: number,
  height: number,
): Promise<MattePlane> => planeOf((await look(onnxPath, rgb, width, height, ['alpha'])).alpha);

async function look<Name extends string>(
  onnxPath: string,
  rgb: Float32Array,
  width: number,
  height: number,
  outputs: readonly Name[],
) {
  const image = planarFrame(await fitFrame({ rgb, width, height }, INFER_MAX_EDGE));
  return runModel(onnxPath, { image }, outputs);
}
