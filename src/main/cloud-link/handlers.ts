import type { AuthResult } from '#shared/auth-types';
import type { RequestHandlers } from '#shared/bridge/channels';
import type { AlbumCategory, CloudAlbumDetail } from '#shared/cloud-album-types';
import type {
  CloudAlbumSummary,
  CloudLinkSnapshot,
  DeletedCloudAlbum,
  PhotoMetaPage,
} from '#shared/cloud-link-types';
import { isRecord } from '#shared/is-record';
import type { DesktopShell } from '#shell/port';
import type { HeldSession } from '../auth/held-session';
import type { AlbumService } from '../net/album-service';
import { defaultAlbumFolder } from './album-folder';

export interface CloudLinkOptions {
  service: AlbumService;
  session: HeldSession;
  shell: Pick<DesktopShell, 'folders' | 'dialogs'>;
}

const NOT_BOUND: AuthResult<never> = { ok: false, message: '尚未绑定相册' };

export function cloudLinkHandlers({ service, session, shell }: CloudLinkOptions) {
  const { folders, dialogs } = shell;
  const snapshot: CloudLinkSnapshot = {
    binding: null,
    enabled: false,
    transferItems: [],
    uploadedFileNames: [],
    boundMachineCount: null,
    oldestPendingCtime: null,
  };
  const forAlbum =
    (path: string) =>
    ({ token, ...body }: { token: string; albumId: number }) =>
      service.ask<never>(path, { method: 'POST', token, body });

  return {
    'cloudLink:getSnapshot': () => snapshot,
    'cloudLink:setToken': (token) => session.setToken(token),
    'cloudLink:defaultDownloadDir': (albumName, albumId) =>
      defaultAlbumFolder(folders.pictures, albumName, albumId),
    'cloudLink:pickDownloadDir': (albumName) =>
      dialogs.openFolder({ title: `选择「${albumName}」的本地文件夹`, startIn: folders.pictures }),

    'cloudLink:listAlbums': async (token, scope) =>
      withData(
        await service.ask<CloudAlbumSummary[]>('pc/retouch/albums', {
          token,
          query: { scope: scope === 'all' ? 'all' : 'manual' },
        }),
        (albums) => recordsOf(albums, isAlbum),
      ),
    'cloudLink:findAlbum': ({ token, albumId }) =>
      service.ask<CloudAlbumDetail>('album/detail', { token, query: { albumId } }),
    'cloudLink:joinAlbumByInviteCode': ({ token, inviteCode }) =>
      service.ask<{ message?: string }>('album/join', { method: 'POST', token, body: { inviteCode } }),
    'cloudLink:listDeletedAlbums': async ({ token }) =>
      withData(await service.ask<DeletedCloudAlbum[]>('album/deleted', { token }), (albums) =>
        recordsOf(albums, isAlbum),
      ),
    'cloudLink:trashCloudAlbum': forAlbum('album/trash'),
    'cloudLink:restoreDeletedAlbum': forAlbum('album/restore'),
    'cloudLink:purgeDeletedAlbum': forAlbum('album/purge'),
    'cloudLink:listAlbumCategories': async (request) =>
      withData<AlbumCategory[]>(await forAlbum('album/categories')(request), (categories) =>
        recordsOf(categories),
      ),
    'cloudLink:moveToCategory': forAlbum('album/moveToCategory'),
    'cloudLink:listPhotoMeta': async (request) =>
      withData<PhotoMetaPage>(await forAlbum('pc/retouch/photoMeta/list')(request), (page) => {
        const list = recordsOf(page.list, ({ fileName }) => typeof fileName === 'string');
        return list && { ...page, list };
      }),
    'cloudLink:batchUpdatePhotoMeta': forAlbum('pc/retouch/photoMeta/update'),

    // An album can be bound once the service has one.
    'cloudLink:bindAlbum': ({ token, albumId }) =>
      service.ask<never>('album/detail', { token, query: { albumId } }),
    'cloudLink:unbindAlbum': () => ({ data: snapshot }),
    'cloudLink:setEnabled': () => NOT_BOUND,
    'cloudLink:pollNow': () => NOT_BOUND,
    'cloudLink:upload': () => NOT_BOUND,
  } satisfies Partial<RequestHandlers>;
}

/** Data that is not of the form gives none, which is a failure to the page. */
const withData = <Data>(
  { data, ...answer }: AuthResult<Data>,
  map: (data: Data) => Data | undefined,
): AuthResult<Data> => {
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
