import type { PersonParts } from '#shared/matte-types';
import { modelPath } from '../ai/model-files';
import { runModel } from '../ai/run-model';
import { fitFrame } from './findings/frames';
import { planeOf, planarFrame } from './findings/tensors';
import { INFER_MAX_EDGE } from './hair-matting-engine';

export const clothingMattingOnnxPath = () => modelPath('clothing-matting/schp_atr_18_int8.onnx');

const LABELS = { hair: 1, bodySkin: 2, faceSkin: 3 };

/** Holds up the event loop: it is a task of the process for models. */
export async function computePersonParts(
  onnxPath: string,
  rgb: Float32Array,
  width: number,
  height: number,
): Promise<PersonParts> {
  const image = planarFrame(await fitFrame({ rgb, width, height }, INFER_MAX_EDGE));
  const { clothing, labels } = await runModel(onnxPath, { image }, ['clothing', 'labels']);
  return {
    hair: planeOf(labels, LABELS.hair),
    bodySkin: planeOf(labels, LABELS.bodySkin),
    faceSkin: planeOf(labels, LABELS.faceSkin),
    clothing: planeOf(clothing),
  };
}
