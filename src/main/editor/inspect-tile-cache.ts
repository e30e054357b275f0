import { totalmem } from 'node:os';
import { inspectCacheBudgetBytes } from '#shared/inspect-memory-gate';
import { createInspectTileCache } from '#shared/preview-inspect-render';

const create = createInspectTileCache<Uint8Array | Uint16Array | Float32Array>;

let cache = create(inspectCacheBudgetBytes(totalmem()));

/** What zoomed photos have been shown from, and the part of the file that it was made of. */
export const inspectTileCache = () => cache;

export function resetInspectTileCache(maxBytes: number) {
  cache = create(maxBytes);
}
