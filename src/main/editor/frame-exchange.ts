import { closeSync, ftruncateSync, mkdtempSync, openSync, read, rmSync, statfsSync, write } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';

const readBytes = promisify(read);
const writeBytes = promisify(write);

/** Above the largest photo; what a slot doesn't use takes no space. */
const SLOT_BYTES = 2 ** 34;
const MAX_TRANSFER = 2 ** 30;
/** For a few of the largest photos. */
const ROOMY = 2 ** 31;

function roomyFolder(): string {
  try {
    // In memory, but in some containers hardly larger than a preview.
    const { bavail, bsize } = statfsSync('/dev/shm');
    if (bavail * bsize > ROOMY) return '/dev/shm';
  } catch {
    // Not on this system.
  }
  return tmpdir();
}

/**
 * Memory that this process shares with a child, for frames: messages would take several times as long as the
 * decode. It is a file without a name, so that it is gone with the processes, however they end.
 */
export function createFrameExchange() {
  const folder = mkdtempSync(join(roomyFolder(), 'pellux-'));
  const fd = openSync(join(folder, 'frames'), 'w+');
  rmSync(folder, { recursive: true });
  const taken = new Set<number>();
  return {
    /** For the child to inherit. */
    fd,
    take(): number {
      let slot = 0;
      while (taken.has(slot)) slot++;
      taken.add(slot);
      return slot;
    },
    release(slot: number) {
      taken.delete(slot);
      if (taken.size === 0) ftruncateSync(fd);
    },
    /** With `into`, the answer lies at its beginning: a frame of a large picture is dear in fresh memory. */
    read: (slot: number, length: number, into?: Uint8Array) => readFrame(fd, slot, length, into),
    close: () => closeSync(fd),
  };
}

async function readFrame(fd: number, slot: number, length: number, into?: Uint8Array): Promise<Uint8Array> {
  const frame = into?.subarray(0, length) ?? Buffer.allocUnsafeSlow(length);
  for (let at = 0; at < length;) {
    const size = Math.min(MAX_TRANSFER, length - at);
    const { bytesRead } = await readBytes(fd, frame, at, size, slot * SLOT_BYTES + at);
    if (bytesRead === 0) throw new Error('The frame is incomplete');
    at += bytesRead;
  }
  return frame;
}

export async function writeFrame(fd: number, slot: number, frame: Uint8Array): Promise<void> {
  for (let at = 0; at < frame.length;) {
    const size = Math.min(MAX_TRANSFER, frame.length - at);
    at += (await writeBytes(fd, frame, at, size, slot * SLOT_BYTES + at)).bytesWritten;
  }
}
