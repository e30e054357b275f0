import { basename, join } from 'node:path';
import { shrinkFrame } from '#pellux-native';
import { clamp } from '#shared/clamp';
import { modelMissing, readModelFile } from '../ai/model-files';
import { runModelAtOnce } from '../ai/model-process';
import { planarFrame } from './findings/tensors';

/** The description beside the tables. Each basis is one table or set of curves; a photo gets its own mixture. */
export interface AutoColorLutMeta {
  inputName: string;
  outputName: string;
  inputEdge: number;
  nBasis3d: number;
  dim3d: number;
  sepLut: boolean;
  nBasis1d: number;
  dim1d: number;
}

export interface AutoColorLutAssets {
  meta: AutoColorLutMeta;
  /** By basis, channel, blue, green and red. */
  basis3d: Float32Array;
  /** By basis, channel and node. */
  basis1d: Float32Array | null;
}

export interface FusionWeights {
  w3d: number[];
  w1d: number[] | null;
}

export async function loadAutoColorLutAssets(folder: string): Promise<AutoColorLutAssets> {
  const file = (part: string) => join(folder, `auto_color_lut.${part}`);
  const meta = JSON.parse((await readModelFile(file('meta.json'))).toString()) as AutoColorLutMeta;
  const { nBasis3d, dim3d, sepLut, nBasis1d, dim1d } = meta;
  const [basis3d, basis1d] = await Promise.all([
    readFloats(file('basis3d.f32'), nBasis3d * 3 * dim3d ** 3),
    sepLut ? readFloats(file('basis1d.f32'), nBasis1d * 3 * dim1d) : null,
  ]);
  return { meta, basis3d, basis1d };
}

async function readFloats(path: string, length: number): Promise<Float32Array> {
  const bytes = await readModelFile(path);
  if (bytes.length !== 4 * length)
    throw modelMissing(path, `${basename(path)} does not hold ${length} numbers`);
  return new Float32Array(new Uint8Array(bytes).buffer);
}

/** As the model takes a photo: a square, whatever the photo's shape, and one plane for each channel. */
export const resizeToNchw = (rgb: Float32Array, width: number, height: number, edge: number): Float32Array =>
  planarFrame({ rgb: shrinkFrame(rgb, width, height, edge, edge), width: edge, height: edge }).data;

/** The model is small: on a busy machine, its threads would wait for each other longer than one of them works. */
const ONE_THREAD = { intraOpNumThreads: 1 };

/** A new process for models takes longer than all that comes before its work. If it fails, the work itself tells. */
export const startPredictor = (modelPath: string) =>
  void runModelAtOnce('loadModel', [modelPath, ONE_THREAD]).catch(() => {});

export async function predictFusionWeights(
  modelPath: string,
  { inputName, outputName, inputEdge, nBasis3d, nBasis1d, sepLut }: AutoColorLutMeta,
  rgb: Float32Array,
  width: number,
  height: number,
): Promise<FusionWeights> {
  const image = { data: resizeToNchw(rgb, width, height, inputEdge), dims: [1, 3, inputEdge, inputEdge] };
  const inputs = { [inputName]: image };
  const answer = await runModelAtOnce('runModel', [modelPath, inputs, [outputName], ONE_THREAD]);
  const weights = Array.from(answer[outputName].data);
  if (weights.length !== nBasis3d + (sepLut ? nBasis1d : 0) || !weights.every(Number.isFinite))
    throw modelMissing(modelPath, `answers ${weights.length} weights`);
  return { w3d: weights.slice(0, nBasis3d), w1d: sepLut ? weights.slice(nBasis3d) : null };
}

/**
 * The photo's whole transform as one table, in the form of a style look: encoded colours within 0..1, the red index
 * running fastest. `balanced` is what its curves alone do, which are the white balance.
 */
export function fuseAutoColorTable(
  { meta: { dim3d: size, dim1d }, basis3d, basis1d }: AutoColorLutAssets,
  { w3d, w1d }: FusionWeights,
): { table: Float32Array; balanced: Float32Array } {
  const nodes = size ** 3;
  const colours = mixBases(basis3d, w3d);
  const curves = w1d && basis1d && mixBases(basis1d, w1d);
  /** Where the curves take each node of a side, for red, green and blue. */
  const places = [0, 1, 2].map((channel) =>
    Array.from({ length: size }, (_, i) => {
      const x = i / (size - 1);
      const value = clamp(curves ? valueAt(curves, channel * dim1d, dim1d, x) : x, 0, 1);
      const place = value * (size - 1);
      const node = Math.min(Math.floor(place), size - 2);
      return { value, node, rest: place - node };
    }),
  );
  const table = new Float32Array(3 * nodes);
  const balanced = new Float32Array(3 * nodes);
  let at = 0;
  for (const blue of places[2]) {
    for (const green of places[1]) {
      for (const red of places[0]) {
        const node = red.node + size * (green.node + size * blue.node);
        balanced[at] = red.value;
        balanced[at + 1] = green.value;
        balanced[at + 2] = blue.value;
        for (let channel = 0; channel < 3; channel++, at++) {
          const near = channel * nodes + node;
          const far = near + size * size;
          const start = between(
            between(colours[near], colours[near + 1], red.rest),
            between(colours[near + size], colours[near + size + 1], red.rest),
            green.rest,
          );
          const end = between(
            between(colours[far], colours[far + 1], red.rest),
            between(colours[far + size], colours[far + size + 1], red.rest),
            green.rest,
          );
          table[at] = clamp(between(start, end, blue.rest), 0, 1);
        }
      }
    }
  }
  return { table, balanced };
}

const between = (from: number, to: number, share: number) => from + (to - from) * share;

function mixBases(bases: Float32Array, weights: readonly number[]): Float32Array {
  const length = bases.length / weights.length;
  const mixed = new Float32Array(length);
  for (const [basis, weight] of weights.entries()) {
    if (weight === 0) continue;
    for (let i = 0, from = basis * length; i < length; i++, from++) mixed[i] += weight * bases[from];
  }
  return mixed;
}

function valueAt(values: Float32Array, start: number, count: number, x: number): number {
  const place = x * (count - 1);
  const node = Math.min(Math.floor(place), count - 2);
  return between(values[start + node], values[start + node + 1], place - node);
}
