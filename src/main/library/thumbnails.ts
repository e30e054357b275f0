import { randomUUID } from 'node:crypto';
import { mkdir, rename, rm, stat, utimes, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import sharp from 'sharp';
import { runThumbnail } from './library-processes';
import { runInThumbQueue } from './thumb-queue';

export { THUMB_MAX_CONCURRENT, THUMB_MAX_WAITING, ThumbQueueOverflowError } from './thumb-queue';

export type ThumbEdge = 480 | 640;
export const THUMB_LONG_EDGE: ThumbEdge = 480;
export const THUMB_JPEG_QUALITY = 82;
/** In the names of the larger thumbnails: another number makes them all anew. */
export const THUMB_CACHE_VERSION = 1;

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
  const make = () => makeThumbnail(path, sourcePath, sourceMtimeMs, longEdge);
  const made = runInThumbQueue(make, priority);
  pending.set(path, made);
  try {
    return await made.result;
  } finally {
    pending.delete(path);
  }
}

async function isCurrent(path: string, sourceMtimeMs: number, longEdge: number): Promise<boolean> {
  try {
    if ((await stat(path)).mtimeMs < sourceMtimeMs) return false;
    const { width, height } = await sharp(path).metadata();
    return !looksLikeOsFileIcon(width, height, longEdge);
  } catch {
    return false;
  }
}

async function makeThumbnail(path: string, sourcePath: string, sourceMtimeMs: number, longEdge: number) {
  const picture =
    (await askSystem(sourcePath, longEdge)) ??
    (await runThumbnail('renderThumbnail', sourcePath, longEdge, THUMB_JPEG_QUALITY));
  const temporary = join(path, '..', `${randomUUID()}.tmp`);
  try {
    await mkdir(join(path, '..'), { recursive: true });
    await writeFile(temporary, picture);
    // A camera whose clock runs ahead must not make its thumbnails outdated for ever.
    const time = new Date(Math.max(Date.now(), Math.ceil(sourceMtimeMs) + 1));
    await utimes(temporary, time, time);
    await rename(temporary, path);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    throw new ThumbNotStoredError(picture, error);
  }
  return path;
}

async function askSystem(sourcePath: string, longEdge: number): Promise<Uint8Array | null> {
  const picture = await osProvider?.(sourcePath, longEdge).catch(() => null);
  if (!picture) return null;
  const { width, height } = await sharp(picture).metadata();
  return looksLikeOsFileIcon(width, height, longEdge) ? null : picture;
}
