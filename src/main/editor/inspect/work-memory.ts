import { freeMemory, newFrame } from '#pellux-native';

/** Two frames between which a piece is graded, one as large as the screen, and the bytes of piece, view and screen. */
const MAX_SPARE = 6;
/** Who looks closely moves on, or changes the edit, within moments. */
const REST_MS = 5000;

const own = new WeakSet<ArrayBufferLike>();
/** The smallest first. */
let spare: ArrayBuffer[] = [];
let rest: NodeJS.Timeout | undefined;

/**
 * Memory for one piece after another, of any content. Left to the garbage collector, the frames of a single view have
 * it stop the event loop twice.
 */
export function takeMemory(bytes: number): ArrayBuffer {
  const index = spare.findIndex(({ byteLength }) => byteLength >= bytes);
  const memory = index < 0 ? newFrame(Math.ceil(bytes / 4)).buffer : spare.splice(index, 1)[0];
  own.add(memory);
  return memory;
}

export const takeFrame = ({ length }: { length: number }) =>
  new Float32Array(takeMemory(4 * length), 0, length);

/** Nobody needs these pixels any more. Memory that came from elsewhere is left alone. */
export function giveBack({ buffer }: Float32Array | Uint8Array) {
  if (!own.has(buffer)) return;
  own.delete(buffer);
  spare = [...spare, buffer as ArrayBuffer].sort((a, b) => a.byteLength - b.byteLength);
  if (spare.length > MAX_SPARE) freeMemory(spare.shift()!);
  clearTimeout(rest);
  rest = setTimeout(() => spare.splice(0).forEach(freeMemory), REST_MS).unref();
}
