import { hostname } from 'node:os';
import type { AuthResult } from '#shared/auth-types';
import type { RequestHandlers } from '#shared/bridge/channels';
import type { CloudAlbumSummary, CloudLinkSnapshot } from '#shared/cloud-link-types';
import { isRecord } from '#shared/is-record';
import type { DesktopShell } from '#shell/port';
import type { HeldSession } from '../auth/held-session';
import type { AlbumService } from '../net/album-service';
import { mapAlbumDetail, withMediaKeys } from './album-detail';
import { defaultAlbumFolder } from './album-folder';
import { handedOn } from './handed-on';

export interface CloudLinkOptions {
  service: AlbumService;
  session: HeldSession;
  shell: Pick<DesktopShell, 'folders' | 'dialogs'>;
  /** Under which the service knows this machine. */
  deviceId(): Promise<string>;
}

const NOT_BOUND: AuthResult<never> = { ok: false, message: '尚未绑定相册' };

export function cloudLinkHandlers({ service, session, shell, deviceId }: CloudLinkOptions) {
  const { folders, dialogs } = shell;
  const snapshot: CloudLinkSnapshot = {
    binding: null,
    enabled: false,
    transferItems: [],
    uploadedFileNames: [],
    boundMachineCount: null,
    oldestPendingCtime: null,
  };

  return {
    ...handedOn(service),

    'cloudLink:getSnapshot': () => snapshot,
    'cloudLink:setToken': (token) => session.setToken(token),
    'cloudLink:defaultDownloadDir': (albumName, albumId) =>
      defaultAlbumFolder(folders.pictures, albumName, albumId),
    'cloudLink:pickDownloadDir': (albumName) =>
      dialogs.openFolder({ title: `选择「${albumName}」的本地文件夹`, startIn: folders.pictures }),

    'cloudLink:listAlbums': async (token, scope) =>
      withData(
        await service.ask('listAlbums', { token, args: { scope: scope === 'all' ? 'all' : 'manual' } }),
        (albums) => recordsOf(albums, isAlbum),
      ),
    'cloudLink:findAlbum': async ({ token, albumId }) =>
      withData(await service.ask('findAlbum', { token, args: { albumId } }), (album) =>
        isRecord(album) ? mapAlbumDetail(album, albumId) : undefined,
      ),
    'cloudLink:updateAlbumMedia': ({ token, ...update }) =>
      service.ask('updateAlbumMedia', { token, args: withMediaKeys(update) }),
    'cloudLink:listDeletedAlbums': async ({ token }) =>
      withData(await service.ask('listDeletedAlbums', { token }), (albums) => recordsOf(albums, isAlbum)),
    'cloudLink:listAlbumCategories': async ({ token, albumId }) =>
      withData(await service.ask('listAlbumCategories', { token, args: { albumId } }), (categories) =>
        recordsOf(categories),
      ),
    'cloudLink:listPhotoMeta': async ({ token, ...args }) =>
      withData(await service.ask('listPhotoMeta', { token, args }), (page) => {
        const list = recordsOf(page.list, ({ fileName }) => typeof fileName === 'string');
        return list && { ...page, list };
      }),

    'cloudLink:claimPhotos': ({ token, ...args }) =>
      service.ask('claimPhotos', { token, args: { ...args, deviceName: hostname() } }),
    'cloudLink:listClaims': async ({ token, albumId }) => {
      const ownId = await deviceId();
      return withData(await service.ask('listClaims', { token, args: { albumId } }), (list) => {
        const claims = recordsOf(list, ({ fileName }) => typeof fileName === 'string');
        return (
          claims && {
            mine: claims.filter((claim) => claim.deviceId === ownId),
            foreign: claims.filter((claim) => claim.deviceId !== ownId),
          }
        );
      });
    },

    // An album can be bound once the service has one.
    'cloudLink:bindAlbum': async ({ token, albumId }) => {
      const { ok: _, data: __, ...answer } = await service.ask('findAlbum', { token, args: { albumId } });
      return { ...answer, ok: false };
    },
    'cloudLink:unbindAlbum': () => ({ data: snapshot }),
    'cloudLink:setEnabled': () => NOT_BOUND,
    'cloudLink:pollNow': () => NOT_BOUND,
    'cloudLink:retry': () => NOT_BOUND,
    'cloudLink:upload': () => NOT_BOUND,

    'cloudLink:uploadOssFile': notYet,
    'cloudLink:uploadPrefaceVideo': notYet,
    'cloudLink:uploadWatermarkImage': notYet,
    'cloudLink:uploadStickerToLibrary': notYet,
  } satisfies Partial<RequestHandlers>;
}

/** Without a text: the screens have their own for a failure. */
const notYet = (): AuthResult<never> => ({ ok: false });

/** Data that is not of the form gives none, which is a failure to the page. */
const withData = <From, To>(
  { data, ...answer }: AuthResult<From>,
  map: (data: From) => To | undefined,
): AuthResult<To> => {
  const mapped = data && map(data);
  return mapped === undefined ? answer : { ...answer, data: mapped };
};

/** The page relies on each of them: one that is no such record would hide the others. */
const recordsOf = <Item extends object>(
  list: readonly (Item | null)[],
  isWhole: (item: Item) => boolean = () => true,
): Item[] | undefined =>
  Array.isArray(list)
    ? list.filter((item): item is Item => isRecord(item) && isWhole(item as Item))
    : undefined;

const isAlbum = ({ albumId, albumName }: Pick<CloudAlbumSummary, 'albumId' | 'albumName'>) =>
  Number.isSafeInteger(albumId) && typeof albumName === 'string';
