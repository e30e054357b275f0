import type {
  AlbumChangeStamp,
  AlbumMediaSlots,
  AlbumMediaUpdate,
  CloudAlbumDetail,
} from '#shared/cloud-album-types';
import { toIpcSafe } from '../../lib/ipc-clone';
import {
  albumMediaDetailToSlots,
  albumMediaHasFace,
  emptyAlbumMediaSlots,
  officialDefaultAlbumMediaSlots,
} from '../../utils/album-media';
import { writeAlbum } from './album-writes';
import { ask, askForData, told, whileBusy, type Told } from './ask';
import { findAlbumMedia } from './looks';
import { state } from './state';

/** What an album opens with. The slots carry the stamp under which they were read, or written last. */

type Album = Pick<CloudAlbumDetail, 'albumId' | 'albumName'>;
type BytesListener = (bytesDone: number, bytesTotal: number) => void;

export const uploadOssFile = async (filePath: string) =>
  told(
    await whileBusy(() => askForData((token) => api.cloudLink.uploadOssFile(token, filePath), '上传失败')),
    '已上传',
    (file) => ({ file }),
  );

export const updateAlbumMedia = async (update: AlbumMediaUpdate) =>
  told(
    await writeAlbum(update.albumId, update.expectedUpdatedAt, (expectedUpdatedAt) =>
      ask(
        (token) => api.cloudLink.updateAlbumMedia(token, toIpcSafe({ ...update, expectedUpdatedAt })),
        '保存开场素材失败',
      ),
    ),
    '已保存',
    (answer): { updatedAt?: AlbumChangeStamp } => ({ updatedAt: answer?.updatedAt }),
  );

export async function uploadPrefaceVideo(
  albumId: number,
  filePath: string,
  { uploadId, onProgress }: { uploadId?: string; onProgress?: BytesListener } = {},
) {
  const id = uploadId?.trim() || crypto.randomUUID();
  const unsubscribe = api.cloudLink.onPrefaceVideoProgress((progress) => {
    if (progress.uploadId === id) onProgress?.(progress.bytesDone, progress.bytesTotal);
  });
  try {
    const call = (token: string) => api.cloudLink.uploadPrefaceVideo(token, albumId, filePath, id);
    const answer = await whileBusy(() => askForData(call, '宣传视频上传失败'));
    return told(answer, '视频已上传', (result) => ({ result }));
  } finally {
    unsubscribe();
  }
}

export async function cancelPrefaceVideoUpload(uploadId: string) {
  const { ok, message } = await api.cloudLink.cancelPrefaceVideoUpload(uploadId);
  return { ok, message: message || (ok ? '已取消' : '取消失败') };
}

/**
 * Writes only what changes: `current` may be no more than a guess, when the album could not be read. The
 * slots come back with their new stamp.
 */
export async function changeAlbumMedia<
  Current extends Partial<AlbumMediaSlots>,
  Change extends Partial<AlbumMediaSlots>,
>(
  { albumId, albumName }: Album,
  current: Current,
  change: Change,
): Promise<Told<{ slots: Current & Change }>> {
  const { prefaceVideoKey, ...fields } = change;
  const answer = await updateAlbumMedia({
    albumId,
    albumName,
    ...fields,
    ...(prefaceVideoKey !== undefined && { prefaceVideo: prefaceVideoKey }),
    expectedUpdatedAt: current.updatedAt,
  });
  if (!answer.ok) return answer;
  const changed = { ...change, updatedAt: answer.updatedAt ?? current.updatedAt };
  state.mediaChange = { albumId, slots: changed };
  return { ...answer, slots: { ...current, ...changed } };
}

/** An album without an opening gets the official one, and keeps what it has. */
export async function loadAlbumMediaSlots(album: Album) {
  const read = await findAlbumMedia(album.albumId);
  if (!read.ok) return { ...read, slots: emptyAlbumMediaSlots() };
  const official = officialDefaultAlbumMediaSlots();
  const slots = albumMediaDetailToSlots(read.detail);
  if (albumMediaHasFace(slots)) return { ok: true, message: '已加载官方物料', slots };
  const { shareCoverImage } = slots;
  const filled = { ...official, ...(shareCoverImage && { shareCoverImage }) };
  const answer = await changeAlbumMedia(album, slots, filled);
  return answer.ok ? { ...answer, message: '已应用官方默认物料' } : { ...answer, slots: filled };
}

/** `current` are the slots shown, which the user gives up. */
export async function applyOfficialDefaultMedia({
  current = {},
  ...album
}: Album & { current?: Partial<AlbumMediaSlots> }) {
  const official = officialDefaultAlbumMediaSlots();
  const answer = await changeAlbumMedia(album, current, official);
  return answer.ok ? { ...answer, message: '已恢复官方默认物料' } : { ...answer, slots: official };
}

export type AlbumImageSlot = 'openScreen' | 'preface' | 'shareCover';

function changeFor(slot: AlbumImageSlot, image: string): Partial<AlbumMediaSlots> {
  if (slot === 'openScreen') return { isOpenScreen: true, openScreenImage: image };
  if (slot === 'shareCover') return { hasShareCover: true, shareCoverImage: image };
  return { hasPrefaceImage: true, prefaceMediaType: 'image', prefaceImage: image, prefaceVideoKey: '' };
}

export interface SlotUpload extends Album {
  filePath: string;
  /** The slots shown. */
  current: AlbumMediaSlots;
}

export async function uploadAndBindAlbumImage({
  filePath,
  slot,
  current,
  ...album
}: SlotUpload & { slot: AlbumImageSlot }): Promise<Told<{ slots: AlbumMediaSlots }>> {
  const upload = await uploadOssFile(filePath);
  if (!upload.ok) return upload;
  if (!upload.file.url) return { ok: false, message: '上传失败' };
  const answer = await changeAlbumMedia(album, current, changeFor(slot, upload.file.url));
  return answer.ok ? { ...answer, message: '已更新' } : answer;
}

/** The video counts as set once it is uploaded, also when the album refuses the change. */
export async function uploadAndBindPrefaceVideo({
  filePath,
  current,
  uploadId,
  onProgress,
  ...album
}: SlotUpload & { uploadId?: string; onProgress?: BytesListener }): Promise<
  Told<{ slots: AlbumMediaSlots }>
> {
  const upload = await uploadPrefaceVideo(album.albumId, filePath, { uploadId, onProgress });
  if (!upload.ok) return upload;
  const { key } = upload.result;
  if (!key) return { ok: false, message: '视频上传失败' };
  const change = { hasPrefaceImage: true, prefaceMediaType: 'video', prefaceVideoKey: key } as const;
  const answer = await changeAlbumMedia(album, current, change);
  return answer.ok
    ? { ...answer, message: '视频已上传' }
    : { ok: true, message: '视频已上传（相册字段同步稍后可重试）', slots: { ...current, ...change } };
}
