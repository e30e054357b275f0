import { readFile } from 'node:fs/promises';
import { join, sep } from 'node:path';
import type { SchemeHandler } from '#shell/port';

/** `pellux-asset://mediapipe/...`: the page's vision runtime and its models, and nothing beside them. */
export function serveAssets(resources: string): SchemeHandler {
  const root = join(resources, 'mediapipe');
  return async ({ url }) => {
    const path = assetPath(root, url);
    if (!path) return { status: 403 };
    try {
      return { status: 200, body: await readFile(path) };
    } catch {
      return { status: 404 };
    }
  };
}

export function assetPath(root: string, url: URL): string | null {
  if (url.hostname !== 'mediapipe') return null;
  try {
    const path = join(root, decodeURIComponent(url.pathname));
    return path.startsWith(root + sep) && !path.includes('\0') ? path : null;
  } catch {
    return null;
  }
}
