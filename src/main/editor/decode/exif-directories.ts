/** One value of a directory of a TIFF file, which is also the form of a photo's EXIF data. */
export interface ExifEntry {
  tag: number;
  type: number;
  count: number;
  /** Little-endian. */
  value: Buffer;
}

/** Answers fewer bytes at the end of the data. */
export type ReadAt = (position: number, length: number) => Promise<Buffer>;

const ASCII = 2;
const SHORT = 3;
const LONG = 4;
/** By type. */
const NUMBER_BYTES = [0, 1, 1, 2, 4, 4, 1, 1, 2, 4, 4, 4, 8, 4];
/** The types of fractions, which are two numbers. */
const FRACTIONS = [5, 10];

/** No value that describes a photo is longer. */
const MAX_VALUE_BYTES = 4096;
const MAX_ENTRIES = 1000;

export const longEntry = (tag: number, value: number): ExifEntry => {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32LE(value);
  return { tag, type: LONG, count: 1, value: bytes };
};

/** Positions count from the beginning of the TIFF header. */
export async function openDirectories(readAt: ReadAt) {
  const header = await readAt(0, 8);
  const bigEndian = header.toString('latin1', 0, 2) === 'MM';
  const short = (bytes: Buffer, at: number) => (bigEndian ? bytes.readUInt16BE(at) : bytes.readUInt16LE(at));
  const long = (bytes: Buffer, at: number) => (bigEndian ? bytes.readUInt32BE(at) : bytes.readUInt32LE(at));

  async function read(position: number): Promise<ExifEntry[]> {
    const count = short(await readAt(position, 2), 0);
    if (count > MAX_ENTRIES) throw new Error('no EXIF directory');
    const table = await readAt(position + 2, 12 * count);
    const entries: ExifEntry[] = [];
    for (let at = 0; at + 12 <= table.length; at += 12) {
      const type = short(table, at + 2);
      const numbers = long(table, at + 4);
      const size = NUMBER_BYTES[type] ?? 0;
      const length = size * (FRACTIONS.includes(type) ? 2 : 1) * numbers;
      if (length === 0 || length > MAX_VALUE_BYTES) continue;
      const stored =
        length > 4 ? await readAt(long(table, at + 8), length) : table.subarray(at + 8, at + 8 + length);
      if (stored.length < length) continue;
      const value = Buffer.from(stored);
      if (bigEndian) for (let i = 0; i < length; i += size) value.subarray(i, i + size).reverse();
      entries.push({ tag: short(table, at), type, count: numbers, value });
    }
    return entries;
  }
  return { first: long(header, 4), read };
}

/** A directory with its values, to stand at this position of a little-endian file. */
export function writeDirectory(entries: readonly ExifEntry[], position: number): Buffer {
  const table = Buffer.alloc(2 + 12 * entries.length + 4);
  const parts: Buffer[] = [table];
  let end = position + table.length;
  table.writeUInt16LE(entries.length);
  const sorted = [...entries].sort((a, b) => a.tag - b.tag);
  for (const [i, { tag, type, count, value }] of sorted.entries()) {
    const at = 2 + 12 * i;
    table.writeUInt16LE(tag, at);
    table.writeUInt16LE(type, at + 2);
    table.writeUInt32LE(count, at + 4);
    if (value.length <= 4) {
      value.copy(table, at + 8);
      continue;
    }
    table.writeUInt32LE(end, at + 8);
    const padding = Buffer.alloc(value.length % 2);
    parts.push(value, padding);
    end += value.length + padding.length;
  }
  return Buffer.concat(parts);
}

/** A text, or the first number, of a fraction its value. */
export function plainValue({ type, value }: ExifEntry): string | number {
  if (type === ASCII) return value.toString('latin1').replace(/\0.*/s, '').trim();
  if (type === SHORT) return value.readUInt16LE();
  if (FRACTIONS.includes(type)) return value.readInt32LE() / value.readInt32LE(4);
  return value.readUIntLE(0, Math.min(value.length, 4));
}
