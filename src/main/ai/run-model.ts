import { availableParallelism } from 'node:os';
import type { InferenceSession } from 'onnxruntime-node';
import { isParityMode } from '#parity-mode';
import { getOrt } from '../editor/onnx-runtime-loader';
import { modelMissing } from './model-files';

export interface ModelTensor {
  data: Float32Array;
  dims: readonly number[];
}

export type ModelOptions = InferenceSession.SessionOptions;

/** More of them gain little, and the rest of the machine is busy with the photo itself. */
const THREADS = Math.min(4, Math.max(2, Math.floor(availableParallelism() / 2)));
/** A model that rests gives its memory back. */
const REST_MS = 3 * 60_000;

interface Loaded {
  session: Promise<InferenceSession>;
  runs: number;
  rest?: NodeJS.Timeout;
}

const loaded = new Map<string, Loaded>();

/**
 * Runs an ONNX model, which stays loaded for the next run. Holds up the event loop meanwhile: the main process has it
 * run by `runModelTask`. Its errors have the code of an AI failure. The options count when the model is loaded.
 */
export const runModel = <Name extends string>(
  path: string,
  inputs: Readonly<Record<string, ModelTensor>>,
  /** All that the model has, if none are named. */
  wanted?: readonly Name[],
  options?: ModelOptions,
): Promise<Record<Name, ModelTensor>> =>
  withModel(path, options, async (session) => {
    const { Tensor } = getOrt();
    const outputs = wanted ?? (session.outputNames as Name[]);
    const misfit = findMisfit(session, inputs, outputs);
    if (misfit) throw modelMissing(path, misfit);
    const feeds = Object.entries(inputs).map(([name, { data, dims }]) => [name, new Tensor(data, dims)]);
    const answers = await session.run(Object.fromEntries(feeds), outputs);
    const tensors = outputs.map((name) => {
      const { data, dims } = answers[name];
      return [name, { data: data as Float32Array, dims }];
    });
    return Object.fromEntries(tensors) as Record<Name, ModelTensor>;
  });

/** Fails where `runModel` would, before there is a picture for it. */
export const loadModel = (path: string, options?: ModelOptions): Promise<void> =>
  withModel(path, options, async () => {});

async function withModel<T>(
  path: string,
  options: ModelOptions | undefined,
  use: (session: InferenceSession) => Promise<T>,
): Promise<T> {
  const model = loaded.get(path) ?? load(path, options);
  clearTimeout(model.rest);
  model.runs++;
  try {
    return await use(await model.session);
  } finally {
    // One that failed to load is out of the list already.
    if (--model.runs === 0 && loaded.get(path) === model)
      model.rest = setTimeout(release, REST_MS, path).unref();
  }
}

function load(path: string, options?: ModelOptions): Loaded {
  const usual = { intraOpNumThreads: THREADS, interOpNumThreads: 1, logSeverityLevel: 3 } as const;
  const session = getOrt()
    .InferenceSession.create(path, {
      ...usual,
      ...options,
      // Planned ahead, the memory for a run would be fresh once more in the second one, which costs several runs.
      enableMemPattern: false,
      // Its threads sleep while they wait for each other: spinning, they would take half the processor from the photo.
      extra: { session: { intra_op: { allow_spinning: '0' } }, ...options?.extra },
      ...(isParityMode && { executionProviders: ['cpu'] }),
    })
    .catch((error: unknown) => {
      // It may be there the next time.
      loaded.delete(path);
      throw modelMissing(path, error);
    });
  const model = { session, runs: 0 };
  loaded.set(path, model);
  return model;
}

async function release(path: string) {
  const model = loaded.get(path);
  loaded.delete(path);
  await (await model?.session)?.release();
}

/** What tells that the file holds another model than the caller knows. */
function findMisfit(
  { inputMetadata, outputMetadata }: InferenceSession,
  inputs: Readonly<Record<string, ModelTensor>>,
  outputs: readonly string[],
): string | null {
  for (const { name, ...input } of inputMetadata) {
    const dims = inputs[name]?.dims;
    if (!dims) return `has another input, "${name}"`;
    const fits =
      input.isTensor &&
      input.type === 'float32' &&
      input.shape.length === dims.length &&
      input.shape.every((size, axis) => typeof size === 'string' || size === dims[axis]);
    if (!fits) return `"${name}" does not take ${dims.join(' x ')} numbers`;
  }
  const known = (list: readonly { name: string }[], name: string) =>
    list.some((value) => value.name === name);
  const unknown =
    Object.keys(inputs).find((name) => !known(inputMetadata, name)) ??
    outputs.find((name) => !known(outputMetadata, name));
  return unknown === undefined ? null : `has no "${unknown}"`;
}
