import { Refusal } from './refusal';
import { notYet, type RequestWork } from './requests';

/** Albums, who may enter them, their originals and what was made of these. No account has an album yet. */
export const albumWork = {
  listAlbums: () => [],
  findAlbum: notYet,
  createAlbum: notYet,
  joinAlbumByInviteCode() {
    throw new Refusal('邀请码无效');
  },
  trashCloudAlbum: notYet,
  listDeletedAlbums: () => [],
  restoreDeletedAlbum: notYet,
  purgeDeletedAlbum: notYet,

  listPendingOriginals: notYet,
  downloadOriginal: notYet,
  confirmOriginals: notYet,
  resetOriginals: notYet,
  uploadFinished: notYet,
  listFinished: notYet,
  presenceHeartbeat: notYet,
  presenceLeave: notYet,
  downloadMedia: notYet,

  listPhotoMeta: notYet,
  batchUpdatePhotoMeta: notYet,
  moveToCategory: notYet,
} satisfies Partial<RequestWork>;
