import { clamp } from '#shared/clamp';
import type { RgbFrame } from '#shared/pixel-frames';
import { runModel } from '../ai/run-model';
import { planarFrame } from './findings/tensors';

/** What the model takes. */
const STEP = 32;

/**
 * The patch with its skin evened, as strongly as its size makes the model work: a longer patch counts as the same
 * face seen smaller. Holds up the event loop: the main process leaves it to the process for models.
 */
export async function retouchPatch(
  modelPath: string,
  patch: Float32Array,
  width: number,
  height: number,
): Promise<Float32Array> {
  if (patch.length !== 3 * width * height)
    throw new Error(`${patch.length} values for ${width} x ${height} pixels`);
  const padded = (side: number) => STEP * Math.ceil(side / STEP);
  const frame = extendFrame({ rgb: patch, width, height }, padded(width), padded(height));
  const { retouched } = await runModel(modelPath, { rgb: planarFrame(frame) }, ['retouched']);

  const result = new Float32Array(patch.length);
  const plane = frame.width * frame.height;
  for (let y = 0, at = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      for (let channel = 0; channel < 3; channel++, at++) {
        const value = retouched.data[channel * plane + y * frame.width + x];
        // A model's slip must leave no hole.
        result[at] = Number.isFinite(value) ? clamp(value, 0, 1) : patch[at];
      }
    }
  }
  return result;
}

/** Larger to the right and below, where its last pixels go on. */
export function extendFrame(frame: RgbFrame, width: number, height: number): RgbFrame {
  if (frame.width === width && frame.height === height) return frame;
  const rgb = new Float32Array(3 * width * height);
  const [from, length] = [3 * frame.width, 3 * width];
  for (let y = 0; y < height; y++) {
    const row = rgb.subarray(y * length, (y + 1) * length);
    const start = Math.min(y, frame.height - 1) * from;
    row.set(frame.rgb.subarray(start, start + from));
    for (let at = from; at < length; at++) row[at] = row[at - 3];
  }
  return { rgb, width, height };
}
