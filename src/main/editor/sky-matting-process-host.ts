import type { MattePlane } from '#shared/matte-types';
import { builtProgram } from '../built-program';
import { forkProgram } from '../fork-program';
import { computeSkyMatte } from './sky-matting-engine';
import {
  bytesOf,
  floatsOf,
  type WorkerReplyMessage,
  type WorkerRequestMessage,
} from './sky-matting-protocol';

/** Several times what a cold run takes on a slow machine. */
const DEFAULT_TIMEOUT_MS = 120_000;

/** The text of the error that ends a cancelled search. */
export const SKY_MATTING_CANCELLED = 'SKY_MATTING_CANCELLED';

interface Request {
  /** Its first process was lost with it. */
  isSecondTry?: true;
  message: WorkerRequestMessage;
  resolve(matte: MattePlane): void;
  reject(error: Error): void;
}

let child: ReturnType<typeof startChild> | null = null;
let lastId = 0;

/**
 * Looks for the sky in a process of its own, which may crash or hang alone and keeps its model for the next photo. It
 * is ended when nobody waits for what it is doing.
 */
export async function computeSkyMatteIsolated(
  onnxPath: string,
  rgb: Float32Array,
  width: number,
  height: number,
  signal?: AbortSignal,
): Promise<MattePlane> {
  signal?.throwIfAborted();
  const program = process.env.PELLUX_SKY_WORKER_PATH || builtProgram('sky-matting-worker.js');
  if (!program) return computeSkyMatte(onnxPath, rgb, width, height);
  const message = { id: ++lastId, onnxPath, width, height, rgb: bytesOf(rgb) };
  return new Promise((resolve, reject) => {
    const onAbort = () => {
      reject(signal!.reason as Error);
      child?.leave(message.id);
    };
    signal?.addEventListener('abort', onAbort);
    const settled = () => signal?.removeEventListener('abort', onAbort);
    submit(program, {
      message,
      resolve: (matte) => (settled(), resolve(matte)),
      reject: (error) => (settled(), reject(error)),
    });
  });
}

/** Ends all searches, whoever waits for them. A process at rest keeps its model for the next one. */
export function cancelSkyMatteInFlight() {
  if (child?.isAtWork()) child.end(new Error(SKY_MATTING_CANCELLED));
}

/** Ends the process, at work or at rest. The next search starts another. */
export function shutdownSkyMattingHost() {
  child?.end(new Error('the sky worker was shut down'));
}

function submit(program: string, request: Request) {
  child ??= startChild(program);
  child.add(request);
}

function startChild(program: string) {
  const worker = forkProgram(program, [], {});
  /** In the order in which it works on them; null for one that was left. */
  const pending = new Map<number, Request | null>();
  let timer: NodeJS.Timeout | undefined;
  let isRunning = false;

  /** Its late replies and its exit concern nobody any more. */
  function end(error: Error) {
    clearTimeout(timer);
    if (child === self) child = null;
    worker.kill('SIGKILL');
    const left = [...pending.values()];
    pending.clear();
    for (const request of left) request?.reject(error);
  }

  function timeNext() {
    clearTimeout(timer);
    if (pending.size === 0) return;
    const timeout = Number(process.env.PELLUX_SKY_MATTING_TIMEOUT_MS);
    timer = setTimeout(onLate, timeout > 0 ? timeout : DEFAULT_TIMEOUT_MS);
  }

  function onLate() {
    const [[id, late], ...others] = pending;
    pending.clear();
    pending.set(id, late);
    end(new Error('looking for the sky timed out'));
    for (const [, request] of others) if (request) submit(program, request);
  }

  worker.on('spawn', () => {
    isRunning = true;
    for (const request of pending.values()) if (request) worker.send(request.message, () => {});
  });
  worker.on('error', (error) => {
    if (!isRunning) end(new Error(`the sky worker failed to spawn: ${error.message}`));
  });
  worker.on('exit', (code) => {
    const [atWork, ...others] = pending.values();
    pending.clear();
    const error = new Error(`the sky worker exited unexpectedly (${code})`);
    end(error);
    // The system may have ended it, for want of memory: only who brings down two of them is at fault.
    if (atWork?.isSecondTry) atWork.reject(error);
    else if (atWork) submit(program, { ...atWork, isSecondTry: true });
    for (const request of others) if (request) submit(program, request);
  });
  worker.on('message', (message) => {
    const reply = message as WorkerReplyMessage;
    const request = pending.get(reply.id);
    if (!pending.delete(reply.id)) return;
    timeNext();
    if (!reply.ok) request?.reject(new Error(reply.error));
    else request?.resolve({ data: floatsOf(reply.data), width: reply.width, height: reply.height });
  });

  const self = {
    end,
    isAtWork: () => pending.size > 0,
    add(request: Request) {
      pending.set(request.message.id, request);
      if (pending.size === 1) timeNext();
      if (isRunning) worker.send(request.message, () => {});
    },
    leave(id: number) {
      if (!pending.has(id)) return;
      pending.set(id, null);
      if ([...pending.values()].every((request) => !request)) end(new Error('nobody waits for the sky'));
    },
  };
  return self;
}
