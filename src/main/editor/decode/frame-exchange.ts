import { randomUUID } from 'node:crypto';
import { closeSync, ftruncateSync, openSync, read, statfsSync, unlinkSync, write } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { newFrame } from '#pellux-native';
import type { Samples } from './photo-codec';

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
  const file = join(roomyFolder(), `pellux-${randomUUID()}`);
  const fd = openSync(file, 'wx+', 0o600);
  unlinkSync(file);
  const taken = new Set<number>();
  let closed = false;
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
      if (taken.size > 0) return;
      if (closed) closeSync(fd);
      else ftruncateSync(fd);
    },
    /** So many samples. They lie at the beginning of the memory given, which may be larger than asked for. */
    async read(
      slot: number,
      length: number,
      sampleBytes: number,
      memory: (bytes: number) => ArrayBuffer = newMemory,
    ): Promise<Samples['samples']> {
      const buffer = memory(length * sampleBytes);
      const bytes = new Uint8Array(buffer, 0, length * sampleBytes);
      await readFrame(fd, slot, bytes);
      if (sampleBytes === 4) return new Float32Array(buffer, 0, length);
      return sampleBytes === 2 ? new Uint16Array(buffer, 0, length) : bytes;
    },
    /** Once, at the end of the child; what it has answered can still be read until its slot is released. */
    close() {
      closed = true;
      if (taken.size === 0) closeSync(fd);
    },
  };
}

const newMemory = (bytes: number) => newFrame(Math.ceil(bytes / 4)).buffer;

/** So many bytes. The memory may be larger. */
export async function readParts(fd: number, slot: number, length: number): Promise<ArrayBuffer> {
  const buffer = newMemory(length);
  await readFrame(fd, slot, new Uint8Array(buffer, 0, length));
  return buffer;
}

async function readFrame(fd: number, slot: number, frame: Uint8Array) {
  for (let at = 0; at < frame.length;) {
    const size = Math.min(MAX_TRANSFER, frame.length - at);
    const { bytesRead } = await readBytes(fd, frame, at, size, slot * SLOT_BYTES + at);
    if (bytesRead === 0) throw new Error('The frame is incomplete');
    at += bytesRead;
  }
}

/** Answers the bytes of one sample. */
export async function writeSamples(fd: number, slot: number, samples: Samples['samples']): Promise<number> {
  await writeParts(fd, slot, [new Uint8Array(samples.buffer, samples.byteOffset, samples.byteLength)]);
  return samples.BYTES_PER_ELEMENT;
}

/** One after the other. */
export async function writeParts(fd: number, slot: number, parts: readonly Uint8Array[]) {
  let position = slot * SLOT_BYTES;
  for (const part of parts) {
    for (let at = 0; at < part.length;) {
      const size = Math.min(MAX_TRANSFER, part.length - at);
      const { bytesWritten } = await writeBytes(fd, part, at, size, position);
      at += bytesWritten;
      position += bytesWritten;
    }
  }
}
