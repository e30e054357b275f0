/*
 * Puts together the handlers for all that the page asks of its cloud link. Requests that need no
 * care are handed to the service as they are, file uploads have handlers of their own, and the
 * rest is written out here. Those either steer the link of this machine or ask the service and
 * check the answer before the page sees it. Where an answer or a request tells an album's name,
 * the link is told as well, so that it knows the current one.
 */
import { hostname } from 'node:os';
import type { AuthResult } from '#shared/auth-types';
import type { RequestHandlers } from '#shared/bridge/channels';
import type { BridgeRegistry } from '#shared/bridge/registry';
import type { CloudAlbumSummary } from '#shared/cloud-link-types';
import { isRecord } from '#shared/is-record';
import type { DesktopShell } from '#shell/port';
import type { HeldSession } from '../auth/held-session';
import type { AlbumService } from '../net/album-service';
import { mapAlbumDetail } from './album-detail';
import { albumFileHandlers } from './album-files';
import { handedOn } from './handed-on';
import { withMediaAddresses } from './media-address';
import type { LinkService } from './service';

/**
 * `service` answers requests made with the page's token, `session` holds the main process's own,
 * and `link` does the work on local folders.
 */
export interface CloudLinkOptions {
  service: AlbumService;
  session: HeldSession;
  link: LinkService;
  push: BridgeRegistry['push'];
  shell: Pick<DesktopShell, 'folders' | 'dialogs'>;
  /** Under which the service knows this machine. */
  deviceId(): Promise<string>;
}

export function cloudLinkHandlers({ service, session, link, push, shell, deviceId }: CloudLinkOptions) {
  const { folders, dialogs } = shell;
  // Kept under a name of its own, because a handler below calls one of these and adds a step.
  const asTheyAre = handedOn(service);
  // Order decides here: a handler written out below replaces the one of the same channel that was
  // handed on. Moving the spreads to the end would lose the checks on lists and albums.
  return {
    ...asTheyAre,
    ...albumFileHandlers({ service, session, push, dialogs }),

    // The main process works under the session that it holds itself: the page's token may be an old one by then.
    'cloudLink:setToken': (token) => session.setToken(token),
    'cloudLink:getSnapshot': link.snapshot,
    'cloudLink:defaultDownloadDir': link.defaultFolder,
    'cloudLink:pickDownloadDir': (albumName) =>
      dialogs.openFolder({ title: `选择「${albumName}」的本地文件夹`, startIn: folders.pictures }),
    'cloudLink:bindAlbum': ({ token: _, ...binding }) => link.bindAlbum(binding),
    'cloudLink:unbindAlbum': link.unbindAlbum,
    'cloudLink:setEnabled': ({ enabled }) => link.setEnabled(enabled),
    'cloudLink:pollNow': () => link.pollNow(),
    'cloudLink:resetCursor': link.resetCursor,
    'cloudLink:retry': ({ itemId }) => link.retry(itemId),
    'cloudLink:upload': ({ albumId, jobs }) => link.upload(albumId, jobs),

    'cloudLink:trashCloudAlbum': async ({ token, albumId }) => {
      const answer = await service.ask('trashCloudAlbum', { token, args: { albumId } });
      // Only after the service has agreed, so a refused request leaves the link as it was.
      if (answer.ok) link.rest(albumId);
      return answer;
    },
    'cloudLink:listAlbums': async (token, scope) =>
      withData(
        await service.ask('listAlbums', { token, args: { scope: scope === 'all' ? 'all' : 'manual' } }),
        (albums) => {
          // Names are noted for whole records only. If the answer is no list at all, `whole` is
          // undefined, nothing is noted and the page gets no data.
          const whole = recordsOf(albums, isAlbum);
          whole?.forEach(({ albumId, albumName }) => link.noteName(albumId, albumName));
          return whole;
        },
      ),
    'cloudLink:findAlbum': async ({ token, albumId }) =>
      withData(await service.ask('findAlbum', { token, args: { albumId } }), (album) => {
        // Without a record there is nothing to fill up: the defaults alone would look like a real
        // album with empty fields.
        if (!isRecord(album)) return undefined;
        const detail = mapAlbumDetail(album, albumId);
        // Noted under the number that was asked for, even if the record carries another one.
        link.noteName(albumId, detail.albumName);
        return detail;
      }),
    'cloudLink:updateAlbumDetail': async (request) => {
      // Goes through the handler that was handed on, so that media addresses in the request still
      // become keys.
      const answer = await asTheyAre['cloudLink:updateAlbumDetail'](request);
      if (answer.ok) link.noteName(request.albumId, request.albumName);
      return answer;
    },
    'cloudLink:listDeletedAlbums': async ({ token }) =>
      withData(await service.ask('listDeletedAlbums', { token }), (albums) => recordsOf(albums, isAlbum)),
    'cloudLink:listAlbumCategories': async ({ token, albumId }) =>
      withData(await service.ask('listAlbumCategories', { token, args: { albumId } }), (categories) =>
        recordsOf(categories),
      ),
    'cloudLink:listPhotoMeta': async ({ token, ...args }) =>
      withData(await service.ask('listPhotoMeta', { token, args }), (page) => {
        // The filter applies to the list within the page of results. Other fields, such as the
        // total, are kept, so the total can be higher than the entries suggest.
        const list = recordsOf(page.list, ({ fileName }) => typeof fileName === 'string');
        return list && { ...page, list };
      }),

    'cloudLink:claimPhotos': ({ token, ...args }) =>
      service.ask('claimPhotos', { token, args: { ...args, deviceName: hostname() } }),
    'cloudLink:listClaims': async ({ token, albumId }) => {
      const ownId = await deviceId();
      return withData(await service.ask('listClaims', { token, args: { albumId } }), (list) => {
        // Both halves come from this one checked list, so each whole claim appears in exactly one
        // of them.
        const claims = recordsOf(list, ({ fileName }) => typeof fileName === 'string');
        return (
          claims && {
            mine: claims.filter((claim) => claim.deviceId === ownId),
            foreign: claims.filter((claim) => claim.deviceId !== ownId),
          }
        );
      });
    },
  } satisfies Partial<RequestHandlers>;
}

/** Data that is not of the form gives none, which is a failure to the page. */
const withData = <From, To>(
  { data, ...answer }: AuthResult<From>,
  map: (data: From) => To | undefined,
): AuthResult<To> => {
  // `map` runs only if there is data. When it returns undefined, the answer keeps its other
  // fields: `{}` in place of a list of albums gives `{ ok: true }` without data.
  const mapped = data && map(data);
  return mapped === undefined ? answer : { ...answer, data: mapped };
};

/** The page relies on each of them: one that is no such record would hide the others. */
const recordsOf = <Item extends object>(
  list: readonly (Item | null)[],
  isWhole: (item: Item) => boolean = () => true,
): Item[] | undefined =>
  Array.isArray(list)
    ? withMediaAddresses(list.filter((item): item is Item => isRecord(item) && isWhole(item as Item)))
    : undefined;

/**
 * An id such as '../../..' or 1.5 fails the check, and its record is left out of the list.
 */
const isAlbum = ({ albumId, albumName }: Pick<CloudAlbumSummary, 'albumId' | 'albumName'>) =>
  Number.isSafeInteger(albumId) && typeof albumName === 'string';
