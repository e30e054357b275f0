import { existsSync } from 'node:fs';
import { Worker } from 'node:worker_threads';
import { newFrame, quantizeRgba } from '#pellux-native';
import { MIB } from '#shared/byte-units';
import { quantizeSrgbF32ToRgba8 } from '#shared/quantize-srgb-rgba';
import { builtProgram } from '../built-program';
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
/** It has given a frame back with its answer, and will do so with those that are handed to it. */
let givesBack = false;
let lastId = 0;
let ranOffMain = false;
const outstanding = new Map<number, Outstanding>();
/** The last preview that came back: the next frame of its size needs no fresh memory. */
let spare: ArrayBuffer | null = null;
const MAX_SPARE_BYTES = 64 * MIB;

export const lastRgbaQuantizeRanOffMain = () => ranOffMain;

/** A view of a part can't be handed over: the rest of its buffer would go with it. */
export const canTransferTypedArray = (array: ArrayBufferView) =>
  array.byteOffset === 0 && array.byteLength === array.buffer.byteLength;

/**
 * The bytes of `quantizeSrgbF32ToRgba8`, made off this thread, in `into` if it is given. The image engine makes
 * them, which reads the pixels where they lie. The environment can ask for a worker thread in its place, or for
 * this thread; with `transferInput` the caller then gives its pixels away.
 */
export async function quantizeSrgbToRgba8OffMain(
  rgb: Float32Array,
  width: number,
  height: number,
  { transferInput = false, into }: { transferInput?: boolean; into?: Rgba } = {},
): Promise<Rgba> {
  if (process.env.PELLUX_RGBA_SYNC) return quantizeHere(rgb, width, height);
  const thread = runningWorker();
  if (thread) return quantizeIn(thread, rgb, width, height, transferInput);
  const rgba = await quantizeRgba(rgb, into ?? new Uint8ClampedArray(newFrame(width * height).buffer));
  ranOffMain = true;
  return rgba;
}

function quantizeIn(
  thread: Worker,
  rgb: Float32Array,
  width: number,
  height: number,
  transferInput: boolean,
) {
  return new Promise<Rgba>((resolve, reject) => {
    const id = ++lastId;
    const handOver = transferInput && givesBack && canTransferTypedArray(rgb);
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

/** Null unless one is asked for. */
function runningWorker(): Worker | null {
  const { PELLUX_RGBA_WORKER, PELLUX_RGBA_WORKER_PATH } = process.env;
  if (worker) return worker;
  if (PELLUX_RGBA_WORKER !== '1' && !PELLUX_RGBA_WORKER_PATH) return null;
  const path = PELLUX_RGBA_WORKER_PATH || builtProgram('quantize-rgba-worker.js');
  if (!path || !existsSync(path)) return null;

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
  const { rgb } = response;
  givesBack = rgb !== undefined;
  if (response.ok) {
    ranOffMain = true;
    request.resolve(new Uint8ClampedArray(response.rgba));
  } else {
    finishHere(rgb ? { ...request, rgb: new Float32Array(rgb) } : request);
  }
  spare = rgb && rgb.byteLength <= MAX_SPARE_BYTES ? rgb : null;
}

function finishHere({ rgb, width, height, resolve, reject }: Outstanding) {
  if (rgb) resolve(quantizeHere(rgb, width, height));
  else reject(new Error('the frame was lost with its worker thread'));
}

/** The next call starts another worker. */
function giveUp(dead: Worker) {
  if (worker !== dead) return;
  worker = null;
  givesBack = false;
  const unanswered = [...outstanding.values()];
  outstanding.clear();
  unanswered.forEach(finishHere);
}
