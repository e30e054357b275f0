import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { isLegacyPathDerivedPhotoId, isOpaquePhotoId } from '#shared/photo-id';
import type { SchemeHandler } from '#shell/port';
import { createDriveTurns } from '../drives';
import { runScan } from './library-processes';
import type { PhotoThumbRegistry } from './photo-thumb-registry';
import {
  getThumbnailPath,
  thumbCacheFileName,
  ThumbNotStoredError,
  ThumbQueueOverflowError,
} from './thumbnails';

export { PhotoThumbRegistry } from './photo-thumb-registry';

/** A drive that sleeps or is away may take minutes: what is known of its photos shows meanwhile. */
const SLOW_DRIVE_MS = 1000;
/** A whole gallery of such photos must leave room for scans of other drives. */
const ask = createDriveTurns(4);

export type ThumbResolution =
  | { ok: true; assetId: string; sourcePath: string; kind: 'photo-source' }
  | { ok: false; status: number; code: ThumbRefusal; message: string };

/** Fixed texts: nothing of the request comes back. */
const refusals = {
  BAD_URL: { status: 400, message: 'not a thumbnail address' },
  BAD_ID: { status: 400, message: 'not a photo id' },
  LEGACY_ID: { status: 400, message: 'path-derived photo ids are not served' },
  NOT_INDEXED: { status: 404, message: 'no project holds this photo' },
} as const;
type ThumbRefusal = keyof typeof refusals;

const refuse = (code: ThumbRefusal): ThumbResolution => ({ ok: false, code, ...refusals[code] });

export function assertSafeThumbPhotoId(id: string): boolean {
  return /^[\w-]+$/.test(id);
}

export function parsePelluxThumbUrl(address: string): string | undefined {
  const segment = /^pellux-thumb:\/\/thumb\/([^/?#]+)\/t\.jpg(?:\?[^#]*)?$/.exec(address)?.[1];
  if (!segment) return undefined;
  try {
    const id = decodeURIComponent(segment);
    return assertSafeThumbPhotoId(id) ? id : undefined;
  } catch {
    return undefined;
  }
}

export function resolveThumbnailRequest(registry: PhotoThumbRegistry, address: string): ThumbResolution {
  const id = parsePelluxThumbUrl(address);
  if (!id) return refuse('BAD_URL');
  if (isLegacyPathDerivedPhotoId(id)) return refuse('LEGACY_ID');
  if (!isOpaquePhotoId(id)) return refuse('BAD_ID');
  const sourcePath = registry.findSourcePath(id);
  if (!sourcePath) return refuse('NOT_INDEXED');
  return { ok: true, assetId: id, sourcePath, kind: 'photo-source' };
}

export function serveThumbnails(registry: PhotoThumbRegistry, cacheFolder: string): SchemeHandler {
  return async ({ url }) => {
    const found = resolveThumbnailRequest(registry, url.href);
    if (!found.ok) return { status: found.status };
    const priority = Number(url.searchParams.get('pri')) || 0;
    const edge = url.searchParams.get('edge') === '640' ? 640 : 480;
    const { assetId, sourcePath } = found;
    try {
      const modifiedAt = ask(sourcePath, () => runScan('modifiedAt', [sourcePath]));
      const isSlow = await Promise.race([modifiedAt.then(() => false), sleep(SLOW_DRIVE_MS, true)]);
      if (isSlow) {
        const stored = await readFile(join(cacheFolder, thumbCacheFileName(assetId, edge))).catch(() => null);
        if (stored) return { status: 200, body: stored };
      }
      const path = await getThumbnailPath(cacheFolder, assetId, sourcePath, await modifiedAt, priority, edge);
      return { status: 200, body: await readFile(path) };
    } catch (error) {
      if (error instanceof ThumbNotStoredError) return { status: 200, body: error.picture };
      return { status: error instanceof ThumbQueueOverflowError ? 503 : 404 };
    }
  };
}
