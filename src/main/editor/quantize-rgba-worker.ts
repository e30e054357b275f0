import { parentPort } from 'node:worker_threads';
import { quantizeSrgbF32ToRgba8 } from '#shared/quantize-srgb-rgba';
import type { QuantizeRgbaWorkerRequest, QuantizeRgbaWorkerResponse } from './quantize-rgba-worker-protocol';

parentPort!.on('message', ({ id, rgb, width, height }: QuantizeRgbaWorkerRequest) => {
  const answer = (response: QuantizeRgbaWorkerResponse, handedOver: ArrayBuffer[]) =>
    parentPort!.postMessage(response, handedOver);
  try {
    const { buffer: rgba } = quantizeSrgbF32ToRgba8(new Float32Array(rgb), width, height);
    answer({ id, ok: true, rgba, rgb }, [rgba, rgb]);
  } catch (error) {
    answer({ id, ok: false, error: String(error), rgb }, [rgb]);
  }
});
