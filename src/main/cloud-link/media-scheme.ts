import type { SchemeHandler } from '#shell/port';
import type { HeldSession } from '../auth/held-session';
import type { AlbumService } from '../net/album-service';

/** Enough for any place where an album's picture stands; the bytes cross a pipe as text. */
const EDGE = 1280;
/** The covers of the home page are asked for each time it is shown. */
const MAX_KEPT = 100;

/** `pellux-album://media/<key>`: the page can't load the pictures itself, since it doesn't know the service's keys. */
export function serveAlbumMedia(service: AlbumService, session: HeldSession): SchemeHandler {
  /** What lies under a key never changes. The longest unused stands first. */
  const kept = new Map<string, Uint8Array>();
  session.onChange(() => kept.clear());

  async function read(key: string): Promise<Uint8Array | undefined> {
    const answer = await session.run((token) => service.readMedia({ token, key, edge: EDGE }));
    return answer?.ok ? answer.data : undefined;
  }

  return async ({ url }) => {
    if (url.hostname !== 'media') return { status: 404 };
    const key = decodeURIComponent(url.pathname.slice(1));
    const body = kept.get(key) ?? (await read(key));
    if (!body) return { status: 404 };
    kept.delete(key);
    kept.set(key, body);
    if (kept.size > MAX_KEPT) kept.delete(kept.keys().next().value!);
    return { status: 200, body };
  };
}
