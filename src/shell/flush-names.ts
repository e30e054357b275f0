import { open } from 'node:fs/promises';
import { createQueues } from '#shared/queues';
import { errorCode } from '#shared/error-message';

/** What a disk answers that has lost them. Others answer that they know no such thing, such as some network drives. */
const LOST = ['EIO', 'ENOSPC', 'EDQUOT'];

const folders = createQueues<string>();
/** By folder, the flush that hasn't begun yet. */
const next = new Map<string, Promise<void>>();

/**
 * A file's name lies in its folder: without this, a power cut some seconds later takes it away, however safe its content
 * is. All that ask before a flush begins share it.
 */
export function flushNames(folder: string): Promise<void> {
  let flush = next.get(folder);
  if (!flush) {
    flush = folders.inTurn(folder, () => {
      next.delete(folder);
      return flushFolder(folder);
    });
    next.set(folder, flush);
  }
  return flush;
}

async function flushFolder(folder: string) {
  // There, a folder can't be opened, and the system keeps its names by itself.
  if (process.platform === 'win32') return;
  try {
    const handle = await open(folder);
    await handle.sync().finally(() => handle.close());
  } catch (error) {
    if (LOST.includes(errorCode(error)!)) throw error;
  }
}
