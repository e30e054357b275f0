import { EventEmitter } from 'node:events';
import { forkProgram, LARGE_PAGES } from '../../fork-program';
import type {
  DecodeChildEvents,
  DecodeChildProcessLike,
  DecodeReply,
  DecodeRequest,
} from '../decode-preview-process-host';
import { createFrameExchange } from './frame-exchange';
import { floatsOf } from './photo-codec';

export interface WorkerRequest extends DecodeRequest {
  /** Where in the shared frames the answer goes. */
  slot: number;
}
/** The samples themselves lie in the slot. */
type InSlot<Reply> = Reply extends { ok: true }
  ? Omit<Reply, 'rgb' | 'samples'> & { sampleBytes: number }
  : Reply;
export type WorkerReply = InSlot<DecodeReply>;

/** Far more than the page asks for. */
const MAX_AT_ONCE = 16;

/** The child that decodes previews. Its pixels come by shared memory. */
export function startPreviewDecoder(program: string): DecodeChildProcessLike {
  const frames = createFrameExchange(MAX_AT_ONCE);
  const child = forkProgram(program, frames.fds, LARGE_PAGES);

  const slots = new Map<number, number>();
  const events = new EventEmitter<DecodeChildEvents>();
  child.on('spawn', () => events.emit('spawn'));
  child.on('error', (error) => events.emit('error', error));
  child.on('exit', (code, signal) => {
    events.emit('exit', code, signal);
    frames.close();
    slots.forEach(frames.release);
    slots.clear();
  });
  child.on('message', async (message) => {
    const reply = message as WorkerReply;
    const slot = slots.get(reply.id);
    // An answer may still arrive after the end, but its pixels are gone.
    if (slot === undefined) return;
    slots.delete(reply.id);
    try {
      if (!reply.ok) return void events.emit('message', reply);
      const { sampleBytes, ...decoded } = reply;
      const { width, height } = decoded;
      // As small as they come: in floats, the way here would take longer than the decode.
      const samples = await frames.read(slot, 3 * width * height, sampleBytes);
      if ('toUpright' in decoded) return void events.emit('message', { ...decoded, samples });
      const rgb = await floatsOf({ samples, width, height });
      events.emit('message', { ...decoded, rgb: new Uint8Array(rgb.buffer, rgb.byteOffset, rgb.byteLength) });
    } catch (error) {
      events.emit('error', error as Error);
    } finally {
      frames.release(slot);
    }
  });
  return {
    get killed() {
      return child.killed;
    },
    postMessage(request) {
      const slot = frames.take();
      slots.set(request.id, slot);
      child.send(
        { ...request, slot } satisfies WorkerRequest,
        (error) => error && events.emit('error', error),
      );
    },
    kill: () => child.kill('SIGKILL'),
    on: (event, listener) => void (events as EventEmitter).on(event, listener),
  };
}
