import type { MattePlane } from '#shared/matte-types';
import { runModel } from '../ai/run-model';
import { fitFrame } from './findings/frames';
import { planeOf, planarFrame } from './findings/tensors';

/** More of a frame the models don't take. */
export const INFER_MAX_EDGE = 768;

/** The people in a frame, hair included. Holds up the event loop: it is a task of the process for models. */
export async function computeHairMatte(
  onnxPath: string,
  rgb: Float32Array,
  width: number,
  height: number,
): Promise<MattePlane> {
  const image = planarFrame(await fitFrame({ rgb, width, height }, INFER_MAX_EDGE));
  const { alpha } = await runModel(onnxPath, { image }, ['alpha']);
  return planeOf(alpha);
}
