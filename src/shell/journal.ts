import { constants, link, open, readFile } from 'node:fs/promises';
import { errorCode } from '#shared/error-message';
import { replaceFile } from './replace-file';

/** Named values in one file that takes each change at its end: a small one costs little however much is kept. */
export interface Journal {
  readonly values: ReadonlyMap<string, Buffer>;
  /** Where the file was kept when it was found damaged. */
  readonly setAside?: string;
  /** Null removes a value. On the disk, all changes of a call are there or none. One call at a time. */
  write(changes: ReadonlyMap<string, Buffer | null>): Promise<void>;
}

/** By name, the length of the value; the values follow the line, and an end mark follows them. */
type BatchHead = [name: string, length: number | null][];

/** The file is written anew when this much of it, and as much as all values together, is out of date. */
const SPARE_BYTES = 32_000_000;
const LINE_END = 10;

export async function openJournal(file: string): Promise<Journal> {
  const { values, damage, ...found } = await readJournal(file);
  // Parts of the file's bytes would keep all of them in memory.
  for (const [name, value] of values) values.set(name, Buffer.from(value));
  /** Where the next batch begins; 0 while there is no sound file. */
  let end = found.end;
  const setAside = damage && `${file}.unreadable-${Date.now()}`;
  if (setAside) {
    console.error(`[shell] ${file} is damaged and is kept as ${setAside}:`, damage);
    // Another name takes no room, and the file stays until a sound one stands in its place.
    await link(file, setAside);
    await writeAnew().catch((error) => console.error('[shell]', error));
  }

  async function writeAnew() {
    const batch = batchOf(values);
    await replaceFile(file, batch);
    end = lengthOf(batch);
  }

  async function append(batch: readonly Buffer[]) {
    const handle = await open(file, constants.O_WRONLY | constants.O_APPEND);
    try {
      // What a full disk has taken of the last try.
      await handle.truncate(end);
      for (const part of batch) await handle.writeFile(part);
      await handle.datasync();
    } finally {
      await handle.close();
    }
    end += lengthOf(batch);
  }

  return {
    values,
    setAside,
    async write(changes) {
      for (const [name, value] of changes) {
        if (value) values.set(name, value);
        else values.delete(name);
      }
      if (end === 0) return writeAnew();
      try {
        await append(batchOf(changes));
      } catch (error) {
        if (errorCode(error) !== 'ENOENT') throw error;
        return writeAnew();
      }
      if (end < SPARE_BYTES + 2 * lengthOf([...values.values()])) return;
      await writeAnew().catch((error) => console.error('[shell] no room to tidy up a journal:', error));
    },
  };
}

const lengthOf = (parts: readonly Buffer[]) => parts.reduce((sum, part) => sum + part.length, 0);

function batchOf(changes: ReadonlyMap<string, Buffer | null>): Buffer[] {
  const head: BatchHead = [...changes].map(([name, value]) => [name, value && value.length]);
  const values = [...changes.values()].filter((value) => value !== null);
  return [Buffer.from(`${JSON.stringify(head)}\n`), ...values, Buffer.from([LINE_END])];
}

async function readJournal(file: string) {
  const values = new Map<string, Buffer>();
  let end = 0;
  try {
    const bytes = await readFile(file);
    while (end < bytes.length) {
      const headEnd = bytes.indexOf(LINE_END, end);
      // The process was killed while it wrote this.
      if (headEnd < 0 && end > 0) break;
      const head = JSON.parse(bytes.toString('utf8', end, headEnd)) as BatchHead;
      let next = headEnd + 1;
      const changes = head.map(([name, length]) => {
        const value = length === null ? null : bytes.subarray(next, (next += length));
        return [name, value] as const;
      });
      if (next >= bytes.length && end > 0) break;
      if (bytes[next] !== LINE_END) throw new Error(`no end mark at ${next}`);
      for (const [name, value] of changes) {
        if (value) values.set(name, value);
        else values.delete(name);
      }
      end = next + 1;
    }
    return { values, end };
  } catch (error) {
    const code = errorCode(error);
    if (code === 'ENOENT') return { values, end: 0 };
    if (code) throw error;
    return { values, end: 0, damage: error as Error };
  }
}
