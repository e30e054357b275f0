import type { SchemeHandler } from '#shell/port';
import type { HeldSession } from '../auth/held-session';
import type { AlbumService } from '../net/album-service';

/** Enough for any place where an album's picture stands; the bytes cross a pipe as text. */
const EDGE = 1280;

/** `pellux-album://media/<key>`: the page can't load the pictures itself, since it doesn't know the service's keys. */
export function serveAlbumMedia(service: AlbumService, session: HeldSession): SchemeHandler {
  return async ({ url }) => {
    if (url.hostname !== 'media') return { status: 404 };
    const key = decodeURIComponent(url.pathname.slice(1));
    const answer = await session.run((token) => service.readMedia({ token, key, edge: EDGE }));
    if (!answer?.ok || !answer.data) return { status: 404 };
    // What lies under a key never changes.
    return { status: 200, body: answer.data, headers: { 'cache-control': 'max-age=604800, immutable' } };
  };
}
