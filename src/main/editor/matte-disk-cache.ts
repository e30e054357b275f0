import { createHash, randomUUID } from 'node:crypto';
import { mkdir, readdir, readFile, rm, stat, utimes, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { deserialize, serialize } from 'node:v8';
import { crc32 } from 'node:zlib';
import { GIB } from '#shared/byte-units';
import { errorMessage } from '#shared/error-message';
import type { ClothingMatte, MattePlane } from '#shared/matte-types';
import { rename } from '#shell/rename';
import { trimFolder } from '../library/trim-folder';
import { sourcePathOfKey, type Found, type MatteKind } from './matte-cache';
import { dequantizeU8ToUnitInterval, quantizeUnitIntervalToU8 } from './unit-bytes';

export { dequantizeU8ToUnitInterval, quantizeUnitIntervalToU8 };

/** Another one for each change of a model, of what it is shown or of how its answer is kept. */
export const MATTE_DISK_PREPROCESS_VERSION = 'u8-4';

/** What models found in some thousand photos. */
const MAX_BYTES = 2 * GIB;
const TRIM_EVERY = 100;
/** Nothing is flushed here: after a power cut, a file may have its length and other bytes, which would look like a matte. */
const CHECKSUM_BYTES = 4;

let folder: string | null = null;
let written = 0;

/** Null turns it off. */
export function configureMatteDiskCache(path: string | null) {
  folder = path;
}

/** Undefined for what isn't there, or can't be read. */
export async function readDiskFinding(
  kind: string,
  photo: string,
  model: string,
): Promise<Found | undefined> {
  const path = pathOf(kind, photo, model);
  if (!path) return undefined;
  try {
    const file = await readFile(path);
    const content = file.subarray(CHECKSUM_BYTES);
    if (file.readUInt32LE() !== crc32(content)) return undefined;
    const found = unpack(deserialize(content));
    // Many systems don't note by themselves when a file was read.
    const now = new Date();
    await utimes(path, now, now);
    return found as Found;
  } catch {
    return undefined;
  }
}

export async function hasDiskFinding(kind: string, photo: string, model: string): Promise<boolean> {
  const path = pathOf(kind, photo, model);
  return (
    path !== null &&
    stat(path).then(
      () => true,
      () => false,
    )
  );
}

/** Ends in any case: without it, the model runs again the next time. */
export async function writeDiskFinding(kind: string, photo: string, model: string, found: Found) {
  const path = pathOf(kind, photo, model);
  if (!path || !folder) return;
  const temporary = join(folder, `${randomUUID()}.tmp`);
  try {
    await mkdir(folder, { recursive: true });
    const content = serialize(pack(found));
    const checksum = Buffer.alloc(CHECKSUM_BYTES);
    checksum.writeUInt32LE(crc32(content));
    await writeFile(temporary, [checksum, content]);
    await rename(temporary, path);
    if (written++ % TRIM_EVERY === 0) await trimFolder(folder, MAX_BYTES);
  } catch (error) {
    console.error('[mattes] not kept on disk:', errorMessage(error));
    await rm(temporary, { force: true }).catch(() => {});
  }
}

export const readDiskGrid = async (kind: MatteKind, photo: string, model: string) =>
  ((await readDiskFinding(kind, photo, model)) ?? null) as MattePlane | null;
export const writeDiskGrid = (kind: MatteKind, photo: string, model: string, matte: MattePlane) =>
  writeDiskFinding(kind, photo, model, matte);

export const readDiskClothing = async (photo: string, model: string) =>
  ((await readDiskFinding('clothing', photo, model)) ?? null) as ClothingMatte | null;
export const writeDiskClothing = (photo: string, model: string, matte: ClothingMatte) =>
  writeDiskFinding('clothing', photo, model, matte);

/** How many there were. */
export async function deleteDiskMattesForSourcePath(sourcePath: string): Promise<number> {
  if (!folder) return 0;
  const names = await readdir(folder).catch(() => []);
  const own = names.filter((name) => name.startsWith(markOf(sourcePath)));
  for (const name of own) await rm(join(folder, name), { force: true });
  return own.length;
}

function pathOf(kind: string, photo: string, model: string): string | null {
  const sourcePath = sourcePathOfKey(photo);
  if (!folder || !sourcePath) return null;
  const identity = JSON.stringify([kind, photo, model, MATTE_DISK_PREPROCESS_VERSION]);
  return join(folder, `${markOf(sourcePath)}-${markOf(identity)}.bin`);
}

const markOf = (text: string) => createHash('sha256').update(text).digest('hex').slice(0, 32);

const pack = (value: unknown) => convert(value, Float32Array, quantizeUnitIntervalToU8);
const unpack = (value: unknown) => convert(value, Uint8Array, dequantizeU8ToUnitInterval);

/** Planes alone; all else in the record stays as it is. */
function convert<Plane>(value: unknown, kind: new () => Plane, change: (plane: Plane) => unknown): unknown {
  if (value instanceof kind) return change(value);
  if (Array.isArray(value)) return value.map((part) => convert(part, kind, change));
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([name, part]) => [name, convert(part, kind, change)]));
}
