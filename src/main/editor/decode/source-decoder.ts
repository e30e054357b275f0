import type { DecodedPreview } from '#shared/decode-types';
import type { RawDecodeOptions } from '#shared/editor-types';
import { errorCode, errorOf, type Failure } from '#shared/error-message';
import { builtProgram } from '../../built-program';
import { forkProgram, LARGE_PAGES } from '../../fork-program';
import { lowerPriority } from '../../lower-priority';
import { decodeSamples } from '../decode-preview';
import { createFrameExchange } from './frame-exchange';
import type { Samples } from './photo-codec';

export interface SourceRequest {
  sourcePath: string;
  options: RawDecodeOptions;
}
type Decoded = Omit<DecodedPreview, 'rgb'>;
/** The samples themselves lie in the shared memory. */
export type SourceReply = ({ ok: true; sampleBytes: number } & Decoded) | { ok: false; failure: Failure };

/** A photo in its full size. To be read or dropped: the next one is decoded only then. */
export interface OpenedSource extends Decoded {
  /** The memory given may be larger than asked for; what is read lies at its beginning. */
  read(memory: (bytes: number) => ArrayBuffer): Promise<Samples['samples']>;
  drop(): void;
}

const program = builtProgram('source-decoder-worker.js');

const TIMEOUT_MS = 5 * 60_000;

class DecoderEnded extends Error {}

let child: ReturnType<typeof startChild> | null = null;
/** Settles when the photo before has been read or dropped. */
let lastTurn = Promise.resolve();

export async function openSource(sourcePath: string, options: RawDecodeOptions = {}): Promise<OpenedSource> {
  try {
    if (program) return await decodeApart(program, { sourcePath, options });
    const { samples, ...decoded } = await decodeSamples(sourcePath, Infinity, options);
    return { ...decoded, read: async () => samples, drop() {} };
  } catch (error) {
    // Said here: later on, it could as well be the folder for the file that is missing.
    const isGone = errorCode(error) === 'ENOENT';
    throw isGone ? new Error('STALE_SOURCE: 找不到照片文件', { cause: error }) : error;
  }
}

/**
 * Decodes one photo at a time in a process of its own: a damaged file may end that process, and it is then known
 * which one it was.
 */
async function decodeApart(program: string, request: SourceRequest): Promise<OpenedSource> {
  const previous = lastTurn;
  let drop!: () => void;
  lastTurn = new Promise((resolve) => (drop = resolve));
  await previous;
  const decode = async () => {
    child ??= startChild(program);
    const { read } = child;
    const { sampleBytes, ...decoded } = await child.decode(request);
    const length = 3 * decoded.width * decoded.height;
    return {
      ...decoded,
      drop,
      read: (memory: (bytes: number) => ArrayBuffer) => read(0, length, sampleBytes, memory).finally(drop),
    };
  };
  try {
    return await decode().catch((error) => {
      // The system may have ended it for want of memory. A damaged photo ends the next one as well.
      if (error instanceof DecoderEnded) return decode();
      throw error;
    });
  } catch (error) {
    drop();
    throw error;
  }
}

/** Gives its memory back; the next photo starts another. */
export function endSourceDecoder() {
  child?.end();
}

function startChild(program: string) {
  const frames = createFrameExchange(1);
  const decoder = forkProgram(program, frames.fds, LARGE_PAGES);
  // Whoever edits meanwhile comes first.
  lowerPriority(decoder);

  let waiting: { resolve(reply: SourceReply): void; reject(error: Error): void } | null = null;
  const fail = (error: Error) => {
    if (child === link) child = null;
    waiting?.reject(error);
  };
  decoder.on('message', (reply) => waiting?.resolve(reply as SourceReply));
  decoder.on('error', (error) => fail(new Error(`照片解码程序无法运行：${error.message}`)));
  decoder.on('exit', () => {
    fail(new DecoderEnded('照片文件已损坏，解码中断'));
    // The last photo may still have to be read.
    void lastTurn.then(() => frames.close());
  });

  const link = {
    async decode(request: SourceRequest) {
      const timer = setTimeout(() => {
        fail(new Error('DEADLINE_EXCEEDED: 照片解码时间过长'));
        link.end();
      }, TIMEOUT_MS);
      try {
        const reply = await new Promise<SourceReply>((resolve, reject) => {
          waiting = { resolve, reject };
          decoder.send(request, (error) => error && fail(new DecoderEnded(error.message)));
        });
        if (!reply.ok) throw errorOf(reply.failure);
        return reply;
      } finally {
        clearTimeout(timer);
      }
    },
    read: frames.read,
    end() {
      if (child === link) child = null;
      decoder.kill('SIGKILL');
    },
  };
  return link;
}
