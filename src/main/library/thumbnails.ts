import { randomUUID } from 'node:crypto';
import { mkdir, rm, stat, utimes, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import sharp from 'sharp';
import { GIB } from '#shared/byte-units';
import { rename } from '#shell/rename';
import { driveOf } from '../drives';
import { runScan, runThumbnail } from './library-processes';
import { runInThumbQueue } from './thumb-queue';

export { THUMB_MAX_CONCURRENT, THUMB_MAX_WAITING, ThumbQueueOverflowError } from './thumb-queue';

export type ThumbEdge = 480 | 640;
export const THUMB_LONG_EDGE: ThumbEdge = 480;
export const THUMB_JPEG_QUALITY = 82;
/** In the names of the larger thumbnails: another number makes them all anew. */
export const THUMB_CACHE_VERSION = 1;

/** Room for tens of thousands of thumbnails. */
const CACHE_MAX_BYTES = 4 * GIB;
/** To look through the whole cache takes a while: once in a run, and then after so many new thumbnails. */
const TRIM_EVERY = 5000;
const DAY_MS = 24 * 60 * 60 * 1000;
let made = 0;

/**
 * Answers a JPEG of the photo, or nothing. Only for a system that draws photos in their own colours: the
 * thumbnails that Linux desktops share are not colour-managed, and mostly smaller than these.
 */
export type OsThumbnailProvider = (sourcePath: string, longEdge: number) => Promise<Uint8Array | null>;

let osProvider: OsThumbnailProvider | null = null;
export function setOsThumbnailProvider(provider: OsThumbnailProvider | null) {
  osProvider = provider;
}

/** Systems offer the icon of the file's type, a large square, when they can't draw the photo. */
export function looksLikeOsFileIcon(width: number, height: number, longEdge: number): boolean {
  return width === height && width > longEdge;
}

export function thumbCacheFileName(photoId: string, longEdge: ThumbEdge): string {
  return longEdge === THUMB_LONG_EDGE
    ? `${photoId}.jpg`
    : `${photoId}.e${longEdge}.q${THUMB_JPEG_QUALITY}.v${THUMB_CACHE_VERSION}.jpg`;
}

/** They are made again when they are next asked for. */
export async function deleteThumbnails(cacheFolder: string, photoId: string) {
  for (const longEdge of [480, 640] as const) {
    await rm(join(cacheFolder, thumbCacheFileName(photoId, longEdge)), { force: true });
  }
}

/** The thumbnail is made, but the disk has no room for it. */
export class ThumbNotStoredError extends Error {
  override name = 'ThumbNotStoredError';
  constructor(
    readonly picture: Uint8Array,
    cause: unknown,
  ) {
    super('a thumbnail could not be stored', { cause });
  }
}

interface Pending {
  result: Promise<string>;
  raise(priority: number): void;
}

const pending = new Map<string, Pending>();

/** Answers a file that is current for the source. Requests for one file share its making. */
export async function getThumbnailPath(
  cacheFolder: string,
  photoId: string,
  sourcePath: string,
  sourceMtimeMs: number,
  priority = 0,
  longEdge = THUMB_LONG_EDGE,
): Promise<string> {
  const path = join(cacheFolder, thumbCacheFileName(photoId, longEdge));
  if (!pending.has(path) && (await isCurrent(path, sourceMtimeMs, longEdge))) return path;

  const shared = pending.get(path);
  if (shared) {
    shared.raise(priority);
    return shared.result;
  }
  const make = (onRead: () => void) => makeThumbnail(path, sourcePath, sourceMtimeMs, longEdge, onRead);
  const made = runInThumbQueue(make, priority, driveOf(sourcePath));
  pending.set(path, made);
  try {
    return await made.result;
  } finally {
    pending.delete(path);
  }
}

async function isCurrent(path: string, sourceMtimeMs: number, longEdge: number): Promise<boolean> {
  try {
    const file = await stat(path);
    if (file.mtimeMs < sourceMtimeMs) return false;
    const { width, height } = await sharp(path).metadata();
    if (looksLikeOsFileIcon(width, height, longEdge)) return false;
    // Many systems don't note by themselves when a file was read.
    if (Date.now() - file.atimeMs > DAY_MS) await utimes(path, new Date(), file.mtime).catch(() => {});
    return true;
  } catch {
    return false;
  }
}

async function makeThumbnail(
  path: string,
  sourcePath: string,
  sourceMtimeMs: number,
  longEdge: number,
  onRead: () => void,
) {
  const picture =
    (await askSystem(sourcePath, longEdge)) ??
    (await runThumbnail('renderThumbnail', [sourcePath, longEdge, THUMB_JPEG_QUALITY], { onReport: onRead }));
  const temporary = join(dirname(path), `${randomUUID()}.tmp`);
  try {
    await mkdir(dirname(path), { recursive: true });
    await writeFile(temporary, picture);
    // A camera whose clock runs ahead must not make its thumbnails outdated for ever.
    const now = Date.now();
    await utimes(temporary, new Date(now), new Date(Math.max(now, Math.ceil(sourceMtimeMs) + 1)));
    await rename(temporary, path);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    throw new ThumbNotStoredError(picture, error);
  }
  if (made++ % TRIM_EVERY === 0) trimCache(dirname(path));
  return path;
}

function trimCache(folder: string) {
  runScan('trimFolder', [folder, CACHE_MAX_BYTES]).catch((error: unknown) =>
    console.error('[library] the thumbnail cache could not be trimmed:', error),
  );
}

async function askSystem(sourcePath: string, longEdge: number): Promise<Uint8Array | null> {
  const picture = await osProvider?.(sourcePath, longEdge).catch(() => null);
  if (!picture) return null;
  const { width, height } = await sharp(picture).metadata();
  return looksLikeOsFileIcon(width, height, longEdge) ? null : picture;
}
