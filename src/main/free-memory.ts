import { execFile } from 'node:child_process';
import { freemem } from 'node:os';
import { promisify } from 'node:util';
import { GIB } from '#shared/byte-units';
import { resolveUsableFreeMemoryBytes } from '#shared/preview-memory-pressure';

export async function usableFreeMemoryBytes(): Promise<number> {
  const { platform } = process;
  const vmStatText = platform === 'darwin' ? await readVmStat() : null;
  return resolveUsableFreeMemoryBytes({ platform, osFreeMemoryBytes: freemem(), vmStatText });
}

async function readVmStat(): Promise<string | null> {
  try {
    return (await promisify(execFile)('/usr/bin/vm_stat', { timeout: 2000 })).stdout;
  } catch {
    return null;
  }
}

/**
 * Less is always tried, and the system makes room for it: what most cameras take, up to 89 megapixels, never needs
 * as much at once.
 */
const MUCH = GIB;

/** Refuses a photo in words: the system would end whoever takes the last of its memory. */
export function refuseBeyond(free: number, bytes: number) {
  if (bytes < MUCH || bytes <= free) return;
  console.warn(`[memory] ${bytes} bytes wanted, ${free} free`);
  throw Object.assign(new Error('照片太大，可用内存不足。请关闭其他软件后重试'), { code: 'ENOMEM' });
}

export async function needMemory(bytes: number) {
  if (bytes >= MUCH) refuseBeyond(await usableFreeMemoryBytes(), bytes);
}
