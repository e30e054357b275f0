import type {
  AlbumDecorationItem,
  DecorationAddPayload,
  DecorationLibraryItem,
  DecorationUpdatePayload,
} from './album-decoration-types';
import type {
  PanAuthorization,
  PendingOriginal,
  ServiceAlbum,
  ServiceClaim,
  ServiceLogin,
  ServiceUser,
  VersionCheck,
  VersionQuery,
} from './album-service-wire';
import type { LoginRequest, PanBinding, SentCode } from './auth-types';
import type { ClientConfig } from './client-config';
import type {
  AlbumBeautifyRecord,
  AlbumCategory,
  AlbumCategoryRename,
  AlbumChangeStamp,
  AlbumDetailUpdate,
  AlbumMediaUpdate,
  AlbumMember,
  AlbumRetouchMode,
  AlbumTheme,
  AlbumViewSettings,
  AlbumWatermarkImage,
  AlbumWatermarkPosition,
  AlbumWatermarkUpdate,
  AlbumWriteAnswer,
  BeautifyPreset,
  DefaultAlbumCategory,
  NewAlbumCategory,
  NewCloudAlbum,
  StoredImage,
  StoredVideo,
} from './cloud-album-types';
import type {
  AlbumListScope,
  AlbumPackTask,
  CategoryMove,
  CategoryMoveAnswer,
  ClaimAnswer,
  CloudAlbumSummary,
  DeletedCloudAlbum,
  PhotoMetaPage,
  PhotoMetaQuery,
  PhotoMetaUpdate,
} from './cloud-link-types';
import { isNumber, isText, listOf, orNone, withFields, type Check } from './data-form';
import { isRecord } from './is-record';

interface Row<Kind extends string, Args, Answer, Open extends boolean> {
  kind: Kind;
  method: 'GET' | 'POST';
  /** Without a "/" at the start. A part ":name" stands for that argument. */
  path: string;
  /** Needs no session. */
  isOpen: Open;
  /** Data of another form is no answer. */
  isWhole?: Check;
  /** Never set: carry the types. */
  args?: Args;
  answer?: Answer;
}

type None = Record<never, never>;

/** The arguments of a GET are numbers and fixed words: they travel in the address. */
const get = <Answer, Args = None>(path: string): Row<'json', Args, Answer, false> => ({
  kind: 'json',
  method: 'GET',
  path,
  isOpen: false,
});
const post = <Answer, Args = None>(path: string): Row<'json', Args, Answer, false> => ({
  ...get(path),
  method: 'POST',
});
/** A form with the arguments as fields, then the file. */
const upload = <Answer, Args = None>(path: string): Row<'upload', Args, Answer, false> => ({
  ...post(path),
  kind: 'upload',
});
/** Answers the file's bytes, or a refusal as JSON. */
const download = <Args>(path: string): Row<'download', Args, never, false> => ({
  ...get(path),
  kind: 'download',
});
const open = <Kind extends string, Args, Answer>(
  row: Row<Kind, Args, Answer, false>,
): Row<Kind, Args, Answer, true> => ({ ...row, isOpen: true });

/** For what the main process works with while nobody looks on: a failure there would end the application. */
const relied = <Of extends Row<string, unknown, unknown, boolean>>(row: Of, isWhole: Check): Of => ({
  ...row,
  isWhole,
});

export interface OfAlbum {
  albumId: number;
}
export interface OfPhotos extends OfAlbum {
  fileNames: string[];
}

/**
 * All that the album service is asked. It takes its routes from this table and the main process its calls; the
 * members of the page's `cloudLink` that are named like a row hand their record on to it.
 */
export const albumServiceRequests = {
  getClientConfig: open(get<Partial<ClientConfig>>('client/config')),
  checkVersion: relied(
    open(get<VersionCheck, VersionQuery>('apv/checkVersion')),
    withFields({ version: orNone(isText), sha256: orNone(listOf(isText)) }),
  ),

  sendCode: open(post<SentCode, { phone: string }>('account/sendCode')),
  login: open(post<ServiceLogin, LoginRequest>('account/login')),
  getUserInfo: relied(get<ServiceUser>('account/info'), withFields({ ID: isNumber })),
  logout: post<void>('account/logout'),
  cancelAccount: post<void>('account/cancel'),
  getPanBindStatus: get<PanBinding>('pan/status'),
  authorizePan: post<PanAuthorization, { phone: string }>('pan/authorization'),
  unbindPan: post<void>('pan/unbind'),

  listAlbums: get<CloudAlbumSummary[], { scope: AlbumListScope }>('pc/retouch/albums'),
  findAlbum: get<ServiceAlbum, OfAlbum>('album/detail'),
  createAlbum: post<CloudAlbumSummary, NewCloudAlbum>('album/create'),
  joinAlbumByInviteCode: post<{ message?: string }, { inviteCode: string }>('album/join'),
  trashCloudAlbum: post<void, OfAlbum>('album/trash'),
  listDeletedAlbums: get<DeletedCloudAlbum[]>('album/deleted'),
  restoreDeletedAlbum: post<void, OfAlbum>('album/restore'),
  purgeDeletedAlbum: post<void, OfAlbum>('album/purge'),

  /** What still waits for the asking machine: it has neither told to have it nor sent it back finished. */
  listPendingOriginals: relied(
    get<{ items: PendingOriginal[] }, OfAlbum & { limit: number }>('pc/retouch/pendingOriginals'),
    withFields({ items: listOf(isRecord) }),
  ),
  downloadOriginal: download<{ recordId: number }>('pc/retouch/download'),
  /** The machine has them whole, on its disk. */
  confirmOriginals: post<void, OfAlbum & { recordIds: number[] }>('pc/retouch/confirmOriginals'),
  /** All originals wait for the machine again, as for a new folder. */
  resetOriginals: post<void, OfAlbum>('pc/retouch/resetOriginals'),
  /**
   * `originalFileName` is whole and names the record; viewers read `fileName`. With `seenChange`, the album's last change
   * that the machine has seen, it is refused if another machine has sent the photo since.
   */
  uploadFinished: upload<void, OfAlbum & { originalFileName: string; fileName: string; seenChange?: number }>(
    'pc/retouch/uploadFinished',
  ),
  /** The whole names of all photos sent back, by whichever machine. */
  listFinished: relied(get<string[], OfAlbum>('pc/retouch/finished'), listOf(isText)),
  presenceHeartbeat: relied(
    post<{ boundMachineCount: number; oldestPendingCtime: number | null; lastChange?: number }, OfAlbum>(
      'pc/retouch/presenceHeartbeat',
    ),
    withFields({
      boundMachineCount: isNumber,
      oldestPendingCtime: orNone(isNumber),
      lastChange: orNone(isNumber),
    }),
  ),
  presenceLeave: post<void, OfAlbum>('pc/retouch/presenceLeave'),

  listPhotoMeta: get<PhotoMetaPage, OfAlbum & PhotoMetaQuery>('pc/retouch/photoMeta/list'),
  batchUpdatePhotoMeta: post<{ updated: number }, PhotoMetaUpdate>('pc/retouch/photoMeta/update'),
  moveToCategory: post<CategoryMoveAnswer, CategoryMove>('album/moveToCategory'),

  claimPhotos: post<ClaimAnswer, OfPhotos & { deviceName: string }>('pc/retouch/claim'),
  renewClaims: post<Pick<ClaimAnswer, 'claimed'>, OfPhotos>('pc/retouch/claim/renew'),
  releaseClaims: post<void, OfPhotos>('pc/retouch/claim/release'),
  listClaims: get<ServiceClaim[], OfAlbum>('pc/retouch/claim/list'),

  createPackTask: post<AlbumPackTask, OfAlbum>('album/pack/create'),
  getPackTask: get<AlbumPackTask | null, OfAlbum>('album/pack'),

  updateAlbumDetail: post<AlbumWriteAnswer, AlbumDetailUpdate>('album/update'),
  updateAlbumRetouch: post<
    AlbumWriteAnswer,
    OfAlbum & { mode: AlbumRetouchMode; albumName: string; expectedUpdatedAt?: AlbumChangeStamp }
  >('album/updateRetouch'),
  updateAlbumTheme: post<
    AlbumWriteAnswer,
    OfAlbum & { albumThemeId: number; albumName: string; expectedUpdatedAt?: AlbumChangeStamp }
  >('album/updateTheme'),
  updateAlbumMedia: post<AlbumWriteAnswer, AlbumMediaUpdate>('album/updateMedia'),
  getAlbumViewSettings: get<AlbumViewSettings, OfAlbum>('album/viewSettings'),
  updateAlbumViewSettings: post<AlbumViewSettings, AlbumViewSettings>('album/viewSettings/update'),
  listAlbumThemes: open(get<AlbumTheme[]>('album/themes')),
  listBeautifyPresets: get<BeautifyPreset[], OfAlbum>('album/beautify/presets'),
  bindBeautifyPreset: post<void, OfAlbum & { presetId: number }>('album/beautify/bind'),
  getAlbumBeautifyRecord: get<AlbumBeautifyRecord, OfAlbum>('album/beautify'),

  /** Pictures by their storage keys, never longer than `edge`. */
  downloadMedia: download<{ key: string; edge: number }>('media'),
  uploadOssFile: upload<StoredImage>('media/uploadImage'),
  uploadPrefaceVideo: upload<StoredVideo, OfAlbum>('media/uploadVideo'),

  listAlbumCategories: get<AlbumCategory[], OfAlbum>('album/categories'),
  createAlbumCategory: post<void, NewAlbumCategory>('album/category/create'),
  renameAlbumCategory: post<void, AlbumCategoryRename>('album/category/rename'),
  setDefaultAlbumCategory: post<void, DefaultAlbumCategory>('album/category/setDefault'),
  deleteAlbumCategory: post<void, { categoryId: number }>('album/category/delete'),

  listAlbumMembers: get<AlbumMember[], OfAlbum>('album/members'),
  removeAlbumMember: post<void, OfAlbum & { userId: number }>('album/member/remove'),

  uploadWatermarkImage: upload<AlbumWatermarkImage, OfAlbum & { position: AlbumWatermarkPosition }>(
    'albumWatermark/upload',
  ),
  listWatermarkImages: get<AlbumWatermarkImage[], OfAlbum>('albumWatermark/list'),
  listUserWatermarkImages: get<AlbumWatermarkImage[]>('albumWatermark/library'),
  reuseWatermarkImage: post<AlbumWatermarkImage, OfAlbum & { source: AlbumWatermarkImage }>(
    'albumWatermark/reuse',
  ),
  updateWatermarkImage: post<void, AlbumWatermarkUpdate>('albumWatermark/update'),
  deleteWatermarkImage: post<void, { id: number }>('albumWatermark/delete'),

  listAlbumDecorations: get<AlbumDecorationItem[], OfAlbum>('albumDecoration/list'),
  listDecorationLibrary: get<DecorationLibraryItem[]>('albumDecoration/library'),
  uploadStickerToLibrary: upload<DecorationLibraryItem, { name: string }>(
    'albumDecoration/uploadStickerToLibrary',
  ),
  addDecorationToAlbum: post<AlbumDecorationItem, DecorationAddPayload>('albumDecoration/add'),
  updateAlbumDecoration: post<void, DecorationUpdatePayload>(
    'albumDecoration/updateDecoration/:decorationId',
  ),
  deleteAlbumDecoration: post<void, { decorationId: number }>('albumDecoration/delete'),
};

type Requests = typeof albumServiceRequests;
export type RequestName = keyof Requests;
export type RequestNameOf<Kind extends Requests[RequestName]['kind']> = {
  [Name in RequestName]: Requests[Name]['kind'] extends Kind ? Name : never;
}[RequestName];
/** Those that are asked and answered in JSON. */
export type JsonRequestName = RequestNameOf<'json'>;
export type ArgsOf<Name extends RequestName> = NonNullable<Requests[Name]['args']>;
export type AnswerOf<Name extends RequestName> =
  Requests[Name] extends Row<string, infer _Args, infer Answer, boolean> ? Answer : never;
export type IsOpen<Name extends RequestName> = Requests[Name]['isOpen'];

/** The arguments of a GET travel in it. `base` ends in "/". */
export function requestAddress(name: RequestName, args: Record<string, unknown>, base: string): string {
  const { method, path } = albumServiceRequests[name];
  const written = (arg: string) => encodeURIComponent(String(args[arg]));
  const address = base + path.replace(/:(\w+)/g, (_, arg: string) => written(arg));
  const query = method === 'GET' ? Object.keys(args).map((arg) => `${arg}=${written(arg)}`) : [];
  return query.length > 0 ? `${address}?${query.join('&')}` : address;
}
