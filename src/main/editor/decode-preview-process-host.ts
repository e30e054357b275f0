import type { DecodedPreview } from '#shared/decode-types';
import type { RawDecodeOptions } from '#shared/editor-types';
import { errorOf } from '#shared/error-message';
import type { PixelRect } from '#shared/preview-inspect-tiles';
import { builtProgram } from '../built-program';
import { decodePreviewSource, decodeRegionSamples } from './decode-preview';
import type { StoredRegion } from './decode/photo-codec';
import { startPreviewDecoder } from './decode/preview-decoder';

export interface DecodeRequest {
  id: number;
  sourcePath: string;
  longEdge?: number;
  options?: RawDecodeOptions;
  /** Nothing but this part of the upright photo, in its full size. */
  region?: PixelRect;
}

type PreviewReply = { id: number; ok: true; rgb: Uint8Array } & Omit<DecodedPreview, 'rgb'>;
type RegionReply = { id: number; ok: true } & StoredRegion;
export type DecodeReply =
  PreviewReply | RegionReply | { id: number; ok: false; error: string; code?: string };

export interface DecodeChildEvents {
  spawn: [];
  message: [reply: DecodeReply];
  exit: [code: number | null, signal?: string | null];
  error: [error: Error];
}

export interface DecodeChildProcessLike {
  readonly killed: boolean;
  postMessage(request: DecodeRequest): void;
  /** At once, without a chance to finish; answers whether the signal was sent. */
  kill(): boolean;
  on<E extends keyof DecodeChildEvents>(event: E, listener: (...args: DecodeChildEvents[E]) => void): void;
}

const TIMEOUT_MS = 60_000;

/** The message of a decode that `cancelDecodeInFlight` has ended. */
export const DECODE_PREVIEW_CANCELLED = 'DECODE_PREVIEW_CANCELLED';

/** Whether the child failed, not the decode. */
export const isDecodePreviewWorkerCrash = (error: unknown): boolean =>
  error instanceof Error &&
  /decode-preview worker (exited unexpectedly|failed to spawn|IPC error)/.test(error.message);

/** The photo it was decoding may have brought the child down, so it must not come near this process. */
class EndedBySignal extends Error {}

interface Outstanding {
  resolve(reply: PreviewReply | RegionReply): void;
  reject(error: Error): void;
  timer: NodeJS.Timeout;
}

interface DecodeHere {
  decode: typeof decodePreviewSource;
  decodeRegion: typeof decodeRegionSamples;
}

/**
 * One reused child that decodes all requests side by side. With `here`, a photo is still decoded when the child
 * can't work; without it, the failure is reported.
 */
export function createDecodeHost(startChild: () => DecodeChildProcessLike, here?: DecodeHere) {
  let shared: Link | null = null;
  let standby: Link | null = null;
  const busy = new Set<Link>();
  let lastId = 0;

  interface Link {
    request<Reply extends PreviewReply | RegionReply>(what: Omit<DecodeRequest, 'id'>): Promise<Reply>;
    end(reason: string): void;
  }

  function openLink(): Link {
    const child = startChild();
    const outstanding = new Map<number, Outstanding>();
    let spawned = false;

    const take = (id: number) => {
      const request = outstanding.get(id);
      outstanding.delete(id);
      clearTimeout(request?.timer);
      if (outstanding.size === 0) busy.delete(link);
      return request;
    };
    const forget = () => {
      if (shared === link) shared = null;
      if (standby === link) standby = null;
    };
    const fail = (error: Error) => {
      forget();
      for (const id of [...outstanding.keys()]) take(id)!.reject(error);
    };

    child.on('spawn', () => (spawned = true));
    child.on('message', (reply) => {
      const request = take(reply.id);
      if (!reply.ok) return request?.reject(errorOf({ message: reply.error, code: reply.code }));
      request?.resolve(reply);
    });
    child.on('exit', (code, signal) => {
      const text = `decode-preview worker exited unexpectedly (${signal ?? `code ${code}`})`;
      fail(signal ? new EndedBySignal(text) : new Error(text));
    });
    child.on('error', (error) => {
      fail(new Error(`decode-preview worker ${spawned ? 'IPC error' : 'failed to spawn'}: ${error.message}`));
      child.kill();
    });

    const link: Link = {
      request: <Reply>(what: Omit<DecodeRequest, 'id'>) =>
        new Promise<Reply>((resolve, reject) => {
          const id = ++lastId;
          const timer = setTimeout(() => {
            take(id)!.reject(new Error(`decode-preview worker timed out after ${TIMEOUT_MS}ms`));
            // It hangs. Its other requests fail with it, and start again.
            forget();
            child.kill();
          }, TIMEOUT_MS);
          outstanding.set(id, { resolve: resolve as Outstanding['resolve'], reject, timer });
          busy.add(link);
          child.postMessage({ id, ...what });
        }),
      end(reason) {
        child.kill();
        fail(new Error(reason));
      },
    };
    return link;
  }

  async function inChild<T>(work: (link: Link) => Promise<T>, workHere?: () => Promise<T>): Promise<T> {
    try {
      shared ??= openLink();
      return await work(shared);
    } catch (error) {
      if (!workHere || !isDecodePreviewWorkerCrash(error)) throw error;
      console.warn(`[editor] ${(error as Error).message}`);
      return error instanceof EndedBySignal ? alone(work) : workHere();
    }
  }

  /** Another photo may have ended the child both shared. Whichever ends one of its own is at fault. */
  async function alone<T>(work: (link: Link) => Promise<T>): Promise<T> {
    const link = openLink();
    try {
      return await work(link);
    } catch (error) {
      if (!(error instanceof EndedBySignal)) throw error;
      throw new Error(`照片文件已损坏，解码中断（${error.message}）`, { cause: error });
    } finally {
      link.end(DECODE_PREVIEW_CANCELLED);
    }
  }

  async function decodeIn(link: Link, ...[sourcePath, longEdge, options]: Parameters<DecodeHere['decode']>) {
    const what = { sourcePath, longEdge, ...(options && { options }) };
    const { id: _id, ok: _ok, rgb, ...decoded } = await link.request<PreviewReply>(what);
    return { ...decoded, rgb: viewOf(rgb) };
  }

  return {
    /**
     * No decode then waits for a child to start: not the first one, and not the one that follows a cancel,
     * which ends the child.
     */
    warmUp() {
      shared ??= standby ?? openLink();
      if (standby === shared) standby = null;
      standby ??= openLink();
    },
    decode: (...args: Parameters<DecodeHere['decode']>): Promise<DecodedPreview> =>
      inChild((link) => decodeIn(link, ...args), here && (() => here.decode(...args))),
    decodeRegion: (sourcePath: string, region: PixelRect): Promise<StoredRegion> =>
      inChild<StoredRegion>(
        (link) => link.request<RegionReply>({ sourcePath, region }),
        here && (() => here.decodeRegion(sourcePath, region)),
      ),
    /** An idle child stays. */
    cancel() {
      for (const link of [...busy]) link.end(DECODE_PREVIEW_CANCELLED);
    },
  };
}

function viewOf(bytes: Uint8Array): Float32Array {
  // A buffer's own `slice` would be another view on the same place.
  const aligned = bytes.byteOffset % 4 === 0 ? bytes : new Uint8Array(bytes);
  return new Float32Array(aligned.buffer, aligned.byteOffset, aligned.byteLength / 4);
}

const program = builtProgram('decode-preview-worker.js');
const here = { decode: decodePreviewSource, decodeRegion: decodeRegionSamples };
const host = program ? createDecodeHost(() => startPreviewDecoder(program), here) : null;

export const { decode: decodePreviewSourceIsolated, decodeRegion: decodeRegionIsolated } = host ?? here;
export const cancelDecodeInFlight = () => host?.cancel();
export const warmUpDecodeChild = () => host?.warmUp();
