import { existsSync } from 'node:fs';
import { dirname } from 'node:path';
import { fileURLToPath } from 'node:url';
import { Worker } from 'node:worker_threads';
import { quantizeSrgbF32ToRgba8 } from '#shared/quantize-srgb-rgba';
import { resolvePackagedMainSibling } from '../packaged-out-path';
import type { QuantizeRgbaWorkerRequest, QuantizeRgbaWorkerResponse } from './quantize-rgba-worker-protocol';

type Rgba = Uint8ClampedArray<ArrayBuffer>;

interface Outstanding {
  width: number;
  height: number;
  /** The caller's own pixels; absent once they were handed over. */
  rgb?: Float32Array;
  resolve(rgba: Rgba): void;
  reject(error: Error): void;
}

let worker: Worker | null = null;
/** It has answered once, so a frame handed to it will come back. */
let proven = false;
let lastId = 0;
let ranOffMain = false;
const outstanding = new Map<number, Outstanding>();
/** The last preview that came back: the next frame of its size needs no fresh memory. */
let spare: ArrayBuffer | null = null;
const MAX_SPARE_BYTES = 64 * 1024 * 1024;

export const lastRgbaQuantizeRanOffMain = () => ranOffMain;

/** A view of a part can't be handed over: the rest of its buffer would go with it. */
export const canTransferTypedArray = (array: ArrayBufferView) =>
  array.byteOffset === 0 && array.byteLength === array.buffer.byteLength;

/**
 * The bytes of `quantizeSrgbF32ToRgba8`, made in a worker thread where there is one. With `transferInput` the
 * caller gives its pixels away.
 */
export function quantizeSrgbToRgba8OffMain(
  rgb: Float32Array,
  width: number,
  height: number,
  { transferInput = false } = {},
): Promise<Rgba> {
  const thread = runningWorker();
  if (!thread) return Promise.resolve(quantizeHere(rgb, width, height));

  return new Promise((resolve, reject) => {
    const id = ++lastId;
    const handOver = transferInput && proven && canTransferTypedArray(rgb);
    const buffer = handOver ? (rgb.buffer as ArrayBuffer) : copyOf(rgb);
    const request: QuantizeRgbaWorkerRequest = { id, rgb: buffer, width, height };
    outstanding.set(id, { width, height, resolve, reject, ...(!handOver && { rgb }) });
    thread.ref();
    thread.postMessage(request, [buffer]);
  });
}

function quantizeHere(rgb: Float32Array, width: number, height: number): Rgba {
  ranOffMain = false;
  return quantizeSrgbF32ToRgba8(rgb, width, height);
}

function copyOf(rgb: Float32Array): ArrayBuffer {
  const copy = spare?.byteLength === rgb.byteLength ? spare : new ArrayBuffer(rgb.byteLength);
  spare = null;
  new Float32Array(copy).set(rgb);
  return copy;
}

function runningWorker(): Worker | null {
  const { PELLUX_RGBA_SYNC, PELLUX_RGBA_WORKER, PELLUX_RGBA_WORKER_PATH } = process.env;
  if (PELLUX_RGBA_SYNC) return null;
  if (worker) return worker;
  // The built program lies beside the built main module alone: anywhere else the worker has to be asked for.
  const own = resolvePackagedMainSibling(dirname(fileURLToPath(import.meta.url)), 'quantize-rgba-worker.js');
  const path = PELLUX_RGBA_WORKER_PATH || own;
  if (!existsSync(path) || !(existsSync(own) || PELLUX_RGBA_WORKER === '1')) return null;

  const started = new Worker(path);
  started.on('message', receive);
  started.on('error', (error) => {
    console.error('[preview] the quantisation worker failed:', error);
    giveUp(started);
  });
  started.on('exit', () => giveUp(started));
  started.unref();
  worker = started;
  return started;
}

function receive(response: QuantizeRgbaWorkerResponse) {
  const request = outstanding.get(response.id);
  if (!request) return;
  outstanding.delete(response.id);
  if (outstanding.size === 0) worker?.unref();
  proven = true;
  if (response.ok) {
    ranOffMain = true;
    request.resolve(new Uint8ClampedArray(response.rgba));
  } else {
    request.resolve(quantizeHere(new Float32Array(response.rgb), request.width, request.height));
  }
  spare = response.rgb.byteLength <= MAX_SPARE_BYTES ? response.rgb : null;
}

/** The next call starts another worker. */
function giveUp(dead: Worker) {
  if (worker !== dead) return;
  worker = null;
  proven = false;
  const unanswered = [...outstanding.values()];
  outstanding.clear();
  for (const { rgb, width, height, resolve, reject } of unanswered) {
    if (rgb) resolve(quantizeHere(rgb, width, height));
    else reject(new Error('the frame was lost with its worker thread'));
  }
}
