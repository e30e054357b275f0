import { setImmediate } from 'node:timers/promises';
import { parentPort } from 'node:worker_threads';
import { quantizeSrgbF32ToRgba8 } from '#shared/quantize-srgb-rgba';
import type { QuantizeRgbaWorkerRequest, QuantizeRgbaWorkerResponse } from './quantize-rgba-worker-protocol';

/** Between these, the preview under a moving slider overtakes an exported photo. */
const BAND_PIXELS = 1_000_000;

parentPort!.on('message', async ({ id, rgb, width, height }: QuantizeRgbaWorkerRequest) => {
  const answer = (response: QuantizeRgbaWorkerResponse, handedOver: ArrayBuffer[]) =>
    parentPort!.postMessage(response, handedOver);
  try {
    const { buffer: rgba } = await quantize(new Float32Array(rgb), width, height);
    answer({ id, ok: true, rgba, rgb }, [rgba, rgb]);
  } catch (error) {
    answer({ id, ok: false, error: String(error), rgb }, [rgb]);
  }
});

async function quantize(rgb: Float32Array, width: number, height: number) {
  const rgba = new Uint8ClampedArray(width * height * 4);
  const rows = Math.ceil(BAND_PIXELS / width);
  for (let top = 0; top < height; top += rows) {
    if (top > 0) await setImmediate();
    const from = top * width;
    quantizeSrgbF32ToRgba8(
      rgb.subarray(from * 3),
      width,
      Math.min(rows, height - top),
      rgba.subarray(from * 4),
    );
  }
  return rgba;
}
