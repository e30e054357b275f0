import type {
  AlbumDecorationItem,
  DecorationAddPayload,
  DecorationLibraryItem,
  DecorationUpdatePayload,
} from '../album-decoration-types';
import type { AuthResult } from '../auth-types';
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
  CloudAlbumDetail,
  DefaultAlbumCategory,
  FilePickAnswer,
  NewAlbumCategory,
  NewCloudAlbum,
  PrefaceVideoProgress,
  StoredImage,
  StoredVideo,
} from '../cloud-album-types';
import type { CloudAlbumSummary } from '../cloud-link-types';
import { withAlbum, withBody, withToken } from './cloud-link-packing';
import { push, request } from './entry';

/** The members of `cloudLink` that configure an album. */
export const cloudLinkAlbum = {
  findAlbum: request<AuthResult<CloudAlbumDetail>>()(withAlbum),
  createAlbum: request<AuthResult<CloudAlbumSummary>>()(withBody<NewCloudAlbum>()),
  updateAlbumDetail: request<AuthResult<AlbumWriteAnswer>>()(withBody<AlbumDetailUpdate>()),
  getAlbumViewSettings: request<AuthResult<AlbumViewSettings>>()(withAlbum),
  updateAlbumViewSettings: request<AuthResult<AlbumViewSettings>>()(withBody<AlbumViewSettings>()),

  updateAlbumRetouch: request<AuthResult<AlbumWriteAnswer>>()(
    (
      token: string,
      albumId: number,
      mode: AlbumRetouchMode,
      albumName: string,
      expectedUpdatedAt?: AlbumChangeStamp,
    ) => [{ token, albumId, mode, albumName, expectedUpdatedAt }],
  ),
  listBeautifyPresets: request<AuthResult<BeautifyPreset[]>>()(withAlbum),
  bindBeautifyPreset: request<AuthResult>()((token: string, albumId: number, presetId: number) => [
    { token, albumId, presetId },
  ]),
  getAlbumBeautifyRecord: request<AuthResult<AlbumBeautifyRecord>>()(withAlbum),

  pickAlbumImageFile: request<FilePickAnswer>()(() => []),
  pickAlbumVideoFile: request<FilePickAnswer>()(() => []),
  uploadOssFile: request<AuthResult<StoredImage>>()((token: string, filePath: string) => [
    { token, filePath },
  ]),
  updateAlbumMedia: request<AuthResult<AlbumWriteAnswer>>()(withBody<AlbumMediaUpdate>()),
  uploadPrefaceVideo: request<AuthResult<StoredVideo>>()(
    (token: string, albumId: number, filePath: string, uploadId: string) => [
      { token, albumId, filePath, uploadId },
    ],
  ),
  cancelPrefaceVideoUpload: request<{ ok: boolean; message?: string }>()((uploadId: string) => [
    { uploadId },
  ]),
  onPrefaceVideoProgress: push<PrefaceVideoProgress>()('cloudLink:prefaceVideoProgress'),

  pickWatermarkFile: request<FilePickAnswer>()(() => []),
  uploadWatermarkImage: request<AuthResult<AlbumWatermarkImage>>()(
    (token: string, albumId: number, filePath: string, position: AlbumWatermarkPosition = 'center') => [
      { token, albumId, filePath, position },
    ],
  ),
  listWatermarkImages: request<AuthResult<AlbumWatermarkImage[]>>()(withAlbum),
  /** The user's library, from which albums reuse logos. */
  listUserWatermarkImages: request<AuthResult<AlbumWatermarkImage[]>>()(withToken),
  reuseWatermarkImage: request<AuthResult<AlbumWatermarkImage>>()(
    (token: string, albumId: number, source: AlbumWatermarkImage) => [
      { token, albumId, source: JSON.parse(JSON.stringify(source)) as AlbumWatermarkImage },
    ],
  ),
  updateWatermarkImage: request<AuthResult>()(withBody<AlbumWatermarkUpdate>()),
  deleteWatermarkImage: request<AuthResult>()((token: string, id: number) => [{ token, id }]),

  listAlbumThemes: request<AuthResult<AlbumTheme[]>>()(withToken),
  updateAlbumTheme: request<AuthResult<AlbumWriteAnswer>>()(
    (
      token: string,
      albumId: number,
      albumName: string,
      albumThemeId: number,
      expectedUpdatedAt?: AlbumChangeStamp,
    ) => [{ token, albumId, albumName, albumThemeId, expectedUpdatedAt }],
  ),

  listAlbumCategories: request<AuthResult<AlbumCategory[]>>()(withAlbum),
  createAlbumCategory: request<AuthResult>()(withBody<NewAlbumCategory>()),
  renameAlbumCategory: request<AuthResult>()(withBody<AlbumCategoryRename>()),
  setDefaultAlbumCategory: request<AuthResult>()(withBody<DefaultAlbumCategory>()),
  deleteAlbumCategory: request<AuthResult>()((token: string, categoryId: number) => [{ token, categoryId }]),

  listAlbumDecorations: request<AuthResult<AlbumDecorationItem[]>>()(withAlbum),
  listDecorationLibrary: request<AuthResult<DecorationLibraryItem[]>>()(withToken),
  pickDecorationPng: request<FilePickAnswer>()(() => []),
  uploadStickerToLibrary: request<AuthResult<DecorationLibraryItem>>()(
    (token: string, filePath: string, name: string) => [{ token, filePath, name }],
  ),
  addDecorationToAlbum: request<AuthResult<AlbumDecorationItem>>()(withBody<DecorationAddPayload>()),
  updateAlbumDecoration: request<AuthResult>()(withBody<DecorationUpdatePayload>()),
  deleteAlbumDecoration: request<AuthResult>()((token: string, decorationId: number) => [
    { token, decorationId },
  ]),

  listAlbumMembers: request<AuthResult<AlbumMember[]>>()(withAlbum),
  removeAlbumMember: request<AuthResult>()((token: string, albumId: number, userId: number) => [
    { token, albumId, userId },
  ]),
};
