import { randomUUID } from 'node:crypto';
import {
  accessSync,
  closeSync,
  constants,
  ftruncateSync,
  openSync,
  read,
  statfsSync,
  unlinkSync,
  write,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { newFrame } from '#pellux-native';
import { GIB } from '#shared/byte-units';
import type { Samples } from './photo-codec';

const readBytes = promisify(read);
const writeBytes = promisify(write);

const MAX_TRANSFER = GIB;
/** For a few of the largest photos. */
const ROOMY = 2 * GIB;

function roomyFolder(): string {
  try {
    // In memory, but in some containers hardly larger than a preview, or not for every user.
    accessSync('/dev/shm', constants.W_OK);
    const { bavail, bsize } = statfsSync('/dev/shm');
    if (bavail * bsize > ROOMY) return '/dev/shm';
  } catch {
    // Not on this system.
  }
  return tmpdir();
}

function openNameless(folder: string): number {
  const file = join(folder, `pellux-${randomUUID()}`);
  const fd = openSync(file, 'wx+', 0o600);
  unlinkSync(file);
  return fd;
}

/**
 * Memory that this process shares with a child, for frames: messages would take several times as long as the
 * decode. Each slot holds one at a time. It is a file without a name, so that it is gone with the processes, however
 * they end; one file for all would reach over gaps, which some systems fill.
 */
export function createFrameExchange(slots: number) {
  const folder = roomyFolder();
  const fds = Array.from({ length: slots }, () => openNameless(folder));
  const taken = new Set<number>();
  let closed = false;
  return {
    /** For the child to inherit, in this order. */
    fds,
    take(): number {
      const slot = fds.findIndex((_, other) => !taken.has(other));
      if (slot < 0) throw new Error('More frames at once than there are slots');
      taken.add(slot);
      return slot;
    },
    release(slot: number) {
      taken.delete(slot);
      if (closed) closeSync(fds[slot]);
      else ftruncateSync(fds[slot]);
    },
    /**
     * So many samples, from that byte of the slot on. They lie at the beginning of the memory given, which may be larger
     * than asked for.
     */
    async read(
      slot: number,
      length: number,
      sampleBytes: number,
      memory: (bytes: number) => ArrayBuffer = newMemory,
      start = 0,
    ): Promise<Samples['samples']> {
      const buffer = memory(length * sampleBytes);
      const bytes = new Uint8Array(buffer, 0, length * sampleBytes);
      await readFrame(fds[slot], bytes, start);
      if (sampleBytes === 4) return new Float32Array(buffer, 0, length);
      return sampleBytes === 2 ? new Uint16Array(buffer, 0, length) : bytes;
    },
    /** Once, at the end of the child; what it has answered can still be read until its slot is released. */
    close() {
      closed = true;
      fds.forEach((fd, slot) => taken.has(slot) || closeSync(fd));
    },
  };
}

const newMemory = (bytes: number) => newFrame(Math.ceil(bytes / 4)).buffer;

/** So many bytes. The memory may be larger. */
export async function readParts(fd: number, length: number): Promise<ArrayBuffer> {
  const buffer = newMemory(length);
  await readFrame(fd, new Uint8Array(buffer, 0, length));
  return buffer;
}

async function readFrame(fd: number, frame: Uint8Array, start = 0) {
  for (let at = 0; at < frame.length;) {
    const size = Math.min(MAX_TRANSFER, frame.length - at);
    const { bytesRead } = await readBytes(fd, frame, at, size, start + at);
    if (bytesRead === 0) throw new Error('The frame is incomplete');
    at += bytesRead;
  }
}

/** A picture, and what is to lie behind it. Answers the bytes of one sample of the first. */
export async function writeSamples(fd: number, ...pictures: Samples['samples'][]): Promise<number> {
  await writeParts(
    fd,
    pictures.map(({ buffer, byteOffset, byteLength }) => new Uint8Array(buffer, byteOffset, byteLength)),
  );
  return pictures[0].BYTES_PER_ELEMENT;
}

/** One after the other. */
export async function writeParts(fd: number, parts: readonly Uint8Array[]) {
  let position = 0;
  for (const part of parts) {
    for (let at = 0; at < part.length;) {
      const size = Math.min(MAX_TRANSFER, part.length - at);
      const { bytesWritten } = await writeBytes(fd, part, at, size, position);
      at += bytesWritten;
      position += bytesWritten;
    }
  }
}
