/*
 * Looks for the requested file below the `mediapipe` folder of each given folder in turn; the
 * first that can be read is the answer.
 */
import { readFile } from 'node:fs/promises';
import { join, sep } from 'node:path';
import type { SchemeHandler } from '#shell/port';

/** `pellux-asset://mediapipe/...`: the page's vision runtime and its models, and nothing beside them. */
export function serveAssets(folders: readonly string[]): SchemeHandler {
  return async ({ url }) => {
    for (const folder of folders) {
      const path = assetPath(join(folder, 'mediapipe'), url);
      if (!path) return { status: 403 };
      const body = await readFile(path).catch(() => null);
      if (body) return { status: 200, body };
    }
    return { status: 404 };
  };
}

export function assetPath(root: string, url: URL): string | null {
  if (url.hostname !== 'mediapipe') return null;
  try {
    // Decoded before the join, so that the check below sees the path with encoded slashes already
    // resolved.
    const path = join(root, decodeURIComponent(url.pathname));
    // Without the separator, a neighbour such as `mediapipe-other` would pass as well.
    return path.startsWith(root + sep) && !path.includes('\0') ? path : null;
  } catch {
    // Malformed escapes such as `%ff` make the decoding throw.
    return null;
  }
}
