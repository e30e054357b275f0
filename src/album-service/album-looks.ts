import { notYet, type RequestWork } from './requests';

/** How an album shows itself to its viewers, and who else works on it. */
export const albumLooksWork = {
  updateAlbumDetail: notYet,
  updateAlbumRetouch: notYet,
  updateAlbumTheme: notYet,
  updateAlbumMedia: notYet,
  getAlbumViewSettings: notYet,
  updateAlbumViewSettings: notYet,
  listAlbumThemes: notYet,
  listBeautifyPresets: notYet,
  bindBeautifyPreset: notYet,
  getAlbumBeautifyRecord: notYet,

  createAlbumCategory: notYet,
  renameAlbumCategory: notYet,
  setDefaultAlbumCategory: notYet,
  deleteAlbumCategory: notYet,

  listAlbumMembers: notYet,
  removeAlbumMember: notYet,

  uploadWatermarkImage: notYet,
  listWatermarkImages: notYet,
  listUserWatermarkImages: notYet,
  reuseWatermarkImage: notYet,
  updateWatermarkImage: notYet,
  deleteWatermarkImage: notYet,

  listAlbumDecorations: notYet,
  listDecorationLibrary: notYet,
  uploadStickerToLibrary: notYet,
  addDecorationToAlbum: notYet,
  updateAlbumDecoration: notYet,
  deleteAlbumDecoration: notYet,
} satisfies Partial<RequestWork>;
