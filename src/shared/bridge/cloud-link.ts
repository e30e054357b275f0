/*
 * Describes the page's `cloudLink` calls and events as one table, covering the bound album,
 * transfers, album lists, photo data and claims, with the album settings merged in from
 * `cloudLinkAlbum`. A request entry holds the function that packs the page's positional arguments
 * into the list its handler receives; a push entry names its channel. The page's `api` and the
 * handler types are derived from these entries. Requests here get their channel from the member's
 * name, so renaming `retry` would also move `cloudLink:retry`, while pushes keep their written
 * names.
 */
import type { AuthResult } from '../auth-types';
import type {
  AlbumListScope,
  AlbumPackTask,
  BindAlbumRequest,
  CategoryMove,
  CategoryMoveAnswer,
  ClaimAnswer,
  ClaimList,
  CloudAlbumSummary,
  CloudLinkSnapshot,
  CloudTransferItem,
  CloudUploadAnswer,
  CloudUploadJob,
  DeletedCloudAlbum,
  PhotoMetaPage,
  PhotoMetaQuery,
  PhotoMetaUpdate,
} from '../cloud-link-types';
import { cloudLinkAlbum } from './cloud-link-album';
import { withAlbum, withBody, withToken } from './cloud-link-packing';
import { optional, push, request } from './entry';

/**
 * The outer array is the handler's argument list and the record its single argument: `('t', 1,
 * ['a.jpg'])` arrives as `{ token: 't', albumId: 1, fileNames: ['a.jpg'] }`.
 */
const withFileNames = (
  token: string,
  albumId: number,
  fileNames: string[],
): [{ token: string; albumId: number; fileNames: string[] }] => [{ token, albumId, fileNames }];

/**
 * The spread comes first, so a member added below under a name from `cloudLinkAlbum` would
 * silently replace it. Packing isn't uniform: `pollNow` and `setToken` send the bare token, and
 * `listAlbums('t')` sends `['t', 'manual']`, so a handler must match its own entry. `setToken`
 * alone is optional and must be looked for before it is called.
 */
export const cloudLink = {
  ...cloudLinkAlbum,

  getSnapshot: request<CloudLinkSnapshot>()(() => []),
  /** Null after a sign-out. */
  setToken: optional(request<void>()((token: string | null) => [token])),
  defaultDownloadDir: request<string>()((albumName: string, albumId?: number) => [albumName, albumId]),
  /** Null when the user chose no folder. */
  pickDownloadDir: request<string | null>()((albumName: string) => [albumName]),
  bindAlbum: request<AuthResult<CloudLinkSnapshot>>()((binding: BindAlbumRequest) => [binding]),
  unbindAlbum: request<{ data?: CloudLinkSnapshot }>()(() => []),
  setEnabled: request<AuthResult<CloudLinkSnapshot>>()((token: string, enabled: boolean) => [
    { token, enabled },
  ]),
  pollNow: request<AuthResult<CloudLinkSnapshot>>()((token: string) => [token]),
  resetCursor: request<void>()(() => []),
  retry: request<AuthResult<CloudLinkSnapshot>>()((token: string, itemId: string) => [{ token, itemId }]),
  upload: request<AuthResult<CloudUploadAnswer>>()(
    (token: string, albumId: number, jobs: CloudUploadJob[]) => [{ token, albumId, jobs }],
  ),

  listAlbums: request<AuthResult<CloudAlbumSummary[]>>()(
    (token: string, scope: AlbumListScope = 'manual') => [token, scope],
  ),
  joinAlbumByInviteCode: request<AuthResult<{ message?: string }>>()((token: string, inviteCode: string) => [
    { token, inviteCode },
  ]),
  trashCloudAlbum: request<AuthResult>()(withAlbum),
  listDeletedAlbums: request<AuthResult<DeletedCloudAlbum[]>>()(withToken),
  restoreDeletedAlbum: request<AuthResult>()(withAlbum),
  purgeDeletedAlbum: request<AuthResult>()(withAlbum),

  listPhotoMeta: request<AuthResult<PhotoMetaPage>>()(
    (token: string, albumId: number, query: PhotoMetaQuery) => [{ token, albumId, ...query }],
  ),
  batchUpdatePhotoMeta: request<AuthResult<{ updated: number }>>()(withBody<PhotoMetaUpdate>()),
  moveToCategory: request<AuthResult<CategoryMoveAnswer>>()(withBody<CategoryMove>()),

  claimPhotos: request<AuthResult<ClaimAnswer>>()(withFileNames),
  renewClaims: request<AuthResult<Pick<ClaimAnswer, 'claimed'>>>()(withFileNames),
  releaseClaims: request<AuthResult>()(withFileNames),
  listClaims: request<AuthResult<ClaimList>>()(withAlbum),

  createPackTask: request<AuthResult<AlbumPackTask>>()(withAlbum),
  /** The latest one, or null when the album has none. */
  getPackTask: request<AuthResult<AlbumPackTask | null>>()(withAlbum),

  onSnapshot: push<CloudLinkSnapshot>()('cloudLink:snapshot'),
  onTransferUpdated: push<CloudTransferItem>()('cloudLink:transferUpdated'),
  onDownloaded: push<{ albumId: number; paths: string[] }>()('cloudLink:downloaded'),
  onUploaded: push<{ albumId: number; fileNames: string[] }>()('cloudLink:uploaded'),
  onNewToken: push<string>()('cloudLink:newToken'),
  /** Why, in the service's words, if it has told any. */
  onUnauthorized: push<string>()('cloudLink:unauthorized'),
};
