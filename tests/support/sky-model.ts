/*
 * Builds small ONNX models in memory and returns their encoded bytes. In the blue one, blue minus
 * red goes through a sigmoid for each pixel: equal values give 0.5, and more blue than red gives
 * above 0.5.
 */
import { onnx } from 'onnx-proto';

export const tensor = (name: string, elemType: number, side: number, channels = 2) => ({
  name,
  type: {
    tensorType: { elemType, shape: { dim: [1, channels, side, side].map((dimValue) => ({ dimValue })) } },
  },
});
export const modelOf = (graph: object) =>
  onnx.ModelProto.encode({ irVersion: 7, opsetImport: [{ domain: '', version: 13 }], graph }).finish();

/** In place of the maker's model, with its inputs and outputs: takes for sky what is blue. */
export const blueIsSky = () =>
  modelOf({
    name: 'blue',
    node: [
      { opType: 'Split', input: ['refine_image'], output: ['red', 'green', 'blue'], attribute: [axis(1)] },
      { opType: 'Sub', input: ['blue', 'red'], output: ['bluer'] },
      { opType: 'Sigmoid', input: ['bluer'], output: ['alpha'] },
    ],
    input: [tensor('refine_image', 1, 1280, 3)],
    output: [tensor('alpha', 1, 1280, 1)],
  });
/**
 * It stands below its user, which reads it only when called.
 */
const axis = (i: number) => ({ name: 'axis', type: 2, i });
