import type { DecorationAddPayload, DecorationUpdatePayload } from '#shared/album-decoration-types';
import type {
  AlbumWatermarkImage,
  AlbumWatermarkPosition,
  AlbumWatermarkUpdate,
} from '#shared/cloud-album-types';
import { failureText } from '../../lib/failure-text';
import { toIpcSafe } from '../../lib/ipc-clone';
import {
  ask,
  askForData,
  read,
  telling,
  told,
  toldList,
  whileBusy,
  write,
  writeForData,
  type Told,
} from './ask';
import { state } from './state';

/** What lies over an album's photos: logos and stickers. */

export const uploadWatermarkImage = async (
  albumId: number,
  filePath: string,
  position: AlbumWatermarkPosition = 'center',
) =>
  told(
    await whileBusy(() =>
      askForData(
        (token) => api.cloudLink.uploadWatermarkImage(token, albumId, filePath, position),
        '水印上传失败',
      ),
    ),
    '水印已上传',
    (watermark) => ({ watermark }),
  );

export const listWatermarkImages = async (albumId: number) =>
  toldList(await ask((token) => api.cloudLink.listWatermarkImages(token, albumId), '加载水印失败'), 'list');

export const listUserWatermarkImages = async () =>
  toldList(await ask((token) => api.cloudLink.listUserWatermarkImages(token), '加载云水印失败'), 'list');

/** Library records of other clients may lack what they never set. */
const wholeWatermark = (source: AlbumWatermarkImage): AlbumWatermarkImage => ({
  id: Number(source.id) || 0,
  albumId: Number(source.albumId) || 0,
  name: source.name || '',
  url: source.url || '',
  ...(source.ossKey && { ossKey: source.ossKey }),
  position: source.position || 'center',
  opacity: Number(source.opacity) || 1,
  scale: Number(source.scale) || 0.1,
});

export const reuseWatermarkImage = async (albumId: number, source: AlbumWatermarkImage) =>
  told(
    await whileBusy(() =>
      askForData(
        (token) => api.cloudLink.reuseWatermarkImage(token, albumId, wholeWatermark(source)),
        '复用云水印失败',
      ),
    ),
    '已添加到本相册',
    (watermark) => ({ watermark }),
  );

export const updateWatermarkImage = async (update: AlbumWatermarkUpdate) =>
  told(await ask((token) => api.cloudLink.updateWatermarkImage(token, update), '更新水印失败'), '已更新');

export const deleteWatermarkImage = async (id: number) =>
  told(await ask((token) => api.cloudLink.deleteWatermarkImage(token, id), '删除水印失败'), '已删除');

export const listAlbumDecorations = async (albumId: number) =>
  toldList(
    await read((token) => api.cloudLink.listAlbumDecorations(token, albumId), '加载装饰失败'),
    'items',
  );

export const listDecorationLibrary = async () =>
  toldList(await read((token) => api.cloudLink.listDecorationLibrary(token), '加载素材库失败'), 'items');

export async function uploadStickerToLibrary(filePath: string, name: string) {
  const answer = await writeForData(
    (token) => api.cloudLink.uploadStickerToLibrary(token, filePath, name),
    '上传失败',
  );
  if (answer.ok) state.message = `已上传「${answer.data.name}」`;
  return told(answer, 'ok', (item) => ({ item }));
}

export const addDecorationToAlbum = async (decoration: DecorationAddPayload) =>
  told(
    await writeForData((token) => api.cloudLink.addDecorationToAlbum(token, decoration), '添加装饰失败'),
    '已添加',
    (item) => ({ item }),
  );

/** Follows a dragged sticker: the screen stays free meanwhile. */
export async function updateAlbumDecoration(update: DecorationUpdatePayload): Promise<Told> {
  const failed = '更新装饰失败';
  const call = (token: string) => api.cloudLink.updateAlbumDecoration(token, toIpcSafe(update));
  try {
    return told(await telling(ask(call, failed)), '已更新');
  } catch (error) {
    return { ok: false, message: failureText(error, failed) };
  }
}

export const deleteAlbumDecoration = async (decorationId: number) =>
  told(
    await write((token) => api.cloudLink.deleteAlbumDecoration(token, decorationId), '删除装饰失败'),
    '已删除',
  );
