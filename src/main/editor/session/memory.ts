import type { ReleasedPreviewCaches } from '#shared/preview-session-types';
import { activeSession } from './state';

/** The open photo's float frames. Mattes have a budget of their own. */
export function estimateActivePreviewCacheBytes(): number {
  const session = activeSession();
  if (!session) return 0;
  const { preview, autoColorBase, dragPicture, stages } = session;
  const frames = new Set([preview.rgb, autoColorBase?.rgb, dragPicture?.frame?.rgb, ...stages.frames()]);
  return [...frames].reduce((bytes, frame) => bytes + (frame?.byteLength ?? 0), 0);
}

/** The next render grades the decode again. */
export function releaseHighResPreviewCaches(): ReleasedPreviewCaches {
  const cacheBytesBefore = estimateActivePreviewCacheBytes();
  activeSession()?.stages.clear();
  const cacheBytesAfter = estimateActivePreviewCacheBytes();
  return { released: cacheBytesAfter < cacheBytesBefore, cacheBytesBefore, cacheBytesAfter };
}
