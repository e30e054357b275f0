import { existsSync } from 'node:fs';
import { shrinkFrame } from '#pellux-native';
import { modelPath } from '../ai/model-files';
import { runModel } from '../ai/run-model';
import { openAnalysisPhoto, type AnalysisPhoto } from './analysis-photo';

export interface PhotoEmbedding {
  /** Of unit length. */
  vector: Float32Array;
  /** What made it: vectors of different encoders can't be compared. */
  backend: 'grid' | 'dinov2';
}

const ENCODER_EDGE = 224;
/** Squares each way. */
const GRID = 8;

export const encoderPath = () => modelPath('culling/dinov2.onnx');
export const isEncoderBundled = () => existsSync(encoderPath());

/** By the learned encoder where there is one. */
export async function embedPhoto(photo: string | AnalysisPhoto): Promise<PhotoEmbedding> {
  const { small } = await openAnalysisPhoto(photo);
  if (isEncoderBundled()) {
    try {
      return { vector: await encode(small.rgb, small.width, small.height), backend: 'dinov2' };
    } catch (error) {
      console.error('[culling] the image encoder does not run:', error);
    }
  }
  return { vector: computeGridEmbedding(small.rgb, small.width, small.height), backend: 'grid' };
}

async function encode(rgb: Float32Array, width: number, height: number): Promise<Float32Array> {
  const square = shrinkFrame(rgb, width, height, ENCODER_EDGE, ENCODER_EDGE);
  const area = ENCODER_EDGE ** 2;
  const data = new Float32Array(3 * area);
  for (let i = 0; i < area; i++) for (let c = 0; c < 3; c++) data[c * area + i] = square[3 * i + c];
  const image = { data, dims: [1, 3, ENCODER_EDGE, ENCODER_EDGE] };
  const { embedding } = await runModel(encoderPath(), { image }, ['embedding'], {
    intraOpNumThreads: 1,
  });
  return l2Normalize(embedding.data);
}

/**
 * The colours of a grid of squares, less those of the frame as a whole: what photos of one place and light have in
 * common would make them all alike.
 */
export function computeGridEmbedding(rgb: Float32Array, width: number, height: number): Float32Array {
  const cells = shrinkFrame(rgb, width, height, Math.min(GRID, width), Math.min(GRID, height));
  const mean = [0, 0, 0];
  cells.forEach((value, i) => (mean[i % 3] += (3 * value) / cells.length));
  // So that a frame of one colour has a direction as well.
  return l2Normalize(Float32Array.of(...cells.map((value, i) => value - mean[i % 3]), 0.01));
}

export function l2Normalize(vector: ArrayLike<number>): Float32Array {
  const length = lengthOf(vector);
  return Float32Array.from(vector, (value) => value / length);
}

export function cosineSimilarity(a: ArrayLike<number>, b: ArrayLike<number>): number {
  let sum = 0;
  for (let i = 0; i < a.length; i++) sum += a[i] * b[i];
  return sum / (lengthOf(a) * lengthOf(b));
}

function lengthOf(vector: ArrayLike<number>): number {
  let sum = 0;
  for (let i = 0; i < vector.length; i++) sum += vector[i] ** 2;
  return Math.sqrt(sum) || 1;
}
