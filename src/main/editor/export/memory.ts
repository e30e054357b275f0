import { freeMemory, newFrame } from '#pellux-native';
import { refuseBeyond, usableFreeMemoryBytes } from '../../free-memory';
import { endSourceDecoder } from '../decode/source-decoder';

type Rgba = Uint8ClampedArray<ArrayBuffer>;

/** The two buffers between which a render in full size moves; only one render runs at a time. */
let frames: [ArrayBuffer?, ArrayBuffer?] = [];
let spareRgba: ArrayBuffer[] = [];
let exports = 0;
/** What the render at work may still take. */
let room = Infinity;

/** Who exports photo after photo comes back within this time. */
const REST_MS = 8000;
let rest: NodeJS.Timeout | undefined;

/**
 * Keeps what full-size renders need for the next one, until a moment after the last export: a large picture's fresh
 * memory costs more than all that is done with it.
 */
export async function holdExportMemory<Result>(
  run: () => Promise<Result>,
  restMs = REST_MS,
): Promise<Result> {
  exports++;
  clearTimeout(rest);
  try {
    return await run();
  } finally {
    if (--exports === 0) rest = setTimeout(release, restMs).unref();
  }
}

function release() {
  for (const memory of [...frames, ...spareRgba]) if (memory) freeMemory(memory);
  frames = [];
  spareRgba = [];
  endSourceDecoder();
}

/** Before each render. */
export async function measureRoom() {
  room = await usableFreeMemoryBytes();
}

function newMemory(bytes: number): ArrayBuffer {
  refuseBeyond(room, bytes);
  room -= bytes;
  return newFrame(Math.ceil(bytes / 4)).buffer;
}

/** At least as large as asked for, and of any content. */
export function frameMemory(index: 0 | 1, bytes: number): ArrayBuffer {
  const held = frames[index];
  if (held && held.byteLength >= bytes) return held;
  if (held) {
    frames[index] = undefined;
    room += held.byteLength;
    freeMemory(held);
  }
  return (frames[index] = newMemory(bytes));
}

export function takeRgba(pixels: number): Rgba {
  const index = spareRgba.findIndex(({ byteLength }) => byteLength >= 4 * pixels);
  const [held] = index < 0 ? [] : spareRgba.splice(index, 1);
  return new Uint8ClampedArray(held ?? newMemory(4 * pixels), 0, 4 * pixels);
}

/** For the next picture: nobody reads these pixels any more. */
export function giveBackRgba({ buffer }: Rgba) {
  if (exports === 0) return;
  spareRgba.unshift(buffer);
  // Those of smaller pictures must not pile up.
  if (spareRgba.length > MAX_SPARE_RGBA) freeMemory(spareRgba.pop()!);
}

const MAX_SPARE_RGBA = 3;
