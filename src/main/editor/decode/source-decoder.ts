import { MIB } from '#shared/byte-units';
import type { DecodedPreview } from '#shared/decode-types';
import type { RawDecodeOptions } from '#shared/editor-types';
import { errorCode, errorOf, type Failure } from '#shared/error-message';
import type { RgbFrame } from '#shared/pixel-frames';
import type { Size } from '#shared/rect';
import { builtProgram } from '../../built-program';
import { forkProgram, LARGE_PAGES } from '../../fork-program';
import { lowerPriority } from '../../lower-priority';
import { decodeSamples } from '../decode-preview';
import { fitFrame } from '../findings/frames';
import { identifyDecode, photoKeyOf } from './decode-identity';
import { createFrameExchange } from './frame-exchange';
import type { Samples } from './photo-codec';

export interface SourceRequest {
  sourcePath: string;
  options: RawDecodeOptions;
  /** Of the small picture that is wanted as well. */
  smallEdge?: number;
}
/** For the child: where in the shared memory the photo is to lie. */
export type PlacedRequest = SourceRequest & { place: number };
type Decoded = Omit<DecodedPreview, 'rgb'>;
/** The samples themselves lie in the shared memory, and the small picture behind them. */
export type SourceReply =
  ({ ok: true; sampleBytes: number; small?: Size } & Decoded) | { ok: false; failure: Failure };

/** A photo in its full size. To be read or dropped: others wait for its place. */
export interface OpenedSource extends Decoded {
  /** Before the photo itself, and only if it was asked for. */
  readSmall(): Promise<Samples>;
  /** The memory given may be larger than asked for; what is read lies at its beginning. */
  read(memory: (bytes: number) => ArrayBuffer): Promise<Samples['samples']>;
  drop(): void;
}

const program = builtProgram('source-decoder-worker.js');

const TIMEOUT_MS = 5 * 60_000;

class DecoderEnded extends Error {}

/** While one photo waits to be read, the next is decoded. */
const PLACES = 2;
/** Beside a larger one, there is no room for another. */
const LARGE_BYTES = 384 * MIB;

interface Turn {
  place: number;
  /** How many bytes it takes, once it is decoded. */
  decoded: Promise<number>;
  /** Once it has been read or dropped. */
  over: Promise<unknown>;
}

const OVER = { decoded: Promise.resolve(0), over: Promise.resolve() };
/** The last one comes last. */
let turns: [Turn, Turn] = [
  { ...OVER, place: 0 },
  { ...OVER, place: 1 },
];

let child: ReturnType<typeof startChild> | null = null;

export async function openSource(
  sourcePath: string,
  options: RawDecodeOptions = {},
  { smallEdge }: Pick<SourceRequest, 'smallEdge'> = {},
): Promise<OpenedSource> {
  const request = { sourcePath, options, smallEdge };
  try {
    return (await takeEarly(request)) ?? (await decode(request));
  } catch (error) {
    // Said here: later on, it could as well be the folder for the file that is missing.
    const isGone = errorCode(error) === 'ENOENT';
    throw isGone ? new Error('STALE_SOURCE: 找不到照片文件', { cause: error }) : error;
  }
}

type EarlySource = OpenedSource & { key: string; smallEdge?: number };
let early: Promise<EarlySource> | null = null;

/** Before anybody asks for the photo. Whoever opens one next gets it, or its place if that is another. */
export function openEarly(
  sourcePath: string,
  options: RawDecodeOptions = {},
  { smallEdge }: Pick<SourceRequest, 'smallEdge'> = {},
): Promise<OpenedSource> {
  dropEarly();
  const open = async () => {
    const identity = await identifyDecode(sourcePath, options);
    const source = await decode({ sourcePath, options, smallEdge });
    // At once: who gets the photo may give its place to another while it is still looked at here.
    const small = smallEdge ? await source.readSmall() : undefined;
    return { ...source, readSmall: async () => small!, key: photoKeyOf(identity, source), smallEdge };
  };
  early = open();
  return early;
}

async function takeEarly({ sourcePath, options, smallEdge }: SourceRequest) {
  const taken = early;
  early = null;
  // If it can't be read, its own decode tells why.
  const source = await taken?.catch(() => null);
  if (!source) return null;
  const identity = await identifyDecode(sourcePath, options).catch(() => null);
  const isSame = identity && photoKeyOf(identity, source) === source.key;
  if (isSame && (!smallEdge || smallEdge === source.smallEdge)) return source;
  source.drop();
  return null;
}

function dropEarly() {
  early?.then(
    ({ drop }) => drop(),
    () => {},
  );
  early = null;
}

async function decode(request: SourceRequest): Promise<OpenedSource> {
  if (program) return decodeApart(program, request);
  const { sourcePath, options, smallEdge } = request;
  const { samples, ...decoded } = await decodeSamples(sourcePath, Infinity, options);
  return {
    ...decoded,
    readSmall: async () => samplesOf(await fitFrame({ samples, ...decoded }, smallEdge!)),
    read: async () => samples,
    drop() {},
  };
}

const samplesOf = ({ rgb, ...size }: RgbFrame): Samples => ({ samples: rgb, ...size });

/**
 * Decodes one photo at a time in a process of its own: a damaged file may end that process, and it is then known
 * which one it was.
 */
async function decodeApart(program: string, request: SourceRequest): Promise<OpenedSource> {
  const [beforeLast, last] = turns;
  const { place } = beforeLast;
  let tellSize!: (bytes: number) => void;
  let drop!: () => void;
  const decoded = new Promise<number>((resolve) => (tellSize = resolve));
  const over = new Promise<void>((resolve) => (drop = resolve));
  turns = [last, { place, decoded, over }];
  await beforeLast.over;
  if ((await last.decoded) > LARGE_BYTES) await last.over;

  const decodeHere = async () => {
    child ??= startChild(program);
    const { read } = child;
    const { sampleBytes, small, ...photo } = await child.decode({ ...request, place });
    const length = 3 * photo.width * photo.height;
    tellSize(length * sampleBytes);
    return {
      ...photo,
      drop,
      readSmall: async () => {
        const { width, height } = small!;
        try {
          const samples = await read(place, 3 * width * height, 4, undefined, length * sampleBytes);
          return { samples, width, height };
        } catch (error) {
          drop();
          throw error;
        }
      },
      read: (memory: (bytes: number) => ArrayBuffer) =>
        read(place, length, sampleBytes, memory).finally(drop),
    };
  };
  try {
    return await decodeHere().catch((error) => {
      // The system may have ended it for want of memory. A damaged photo ends the next one as well.
      if (error instanceof DecoderEnded) return decodeHere();
      throw error;
    });
  } catch (error) {
    tellSize(0);
    drop();
    throw error;
  }
}

/** Gives its memory back; the next photo starts another. */
export function endSourceDecoder() {
  dropEarly();
  child?.end();
}

function startChild(program: string) {
  const frames = createFrameExchange(PLACES);
  const decoder = forkProgram(program, frames.fds, { ...LARGE_PAGES, PELLUX_KEEP_FRAME: '1' });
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
    // The last photos may still have to be read.
    void Promise.all(turns.map(({ over }) => over)).then(() => frames.close());
  });

  const link = {
    async decode(request: PlacedRequest) {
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
