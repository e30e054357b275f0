/*
 * Reads and changes what surrounds an album's photos, through calls that get the session's token
 * from the wrappers in `ask`. Answers are turned into one shape, with `ok`, `message` and a
 * payload under a name of its own, so screens can show a failure without catching anything
 * themselves. Changes to the details, theme and retouch mode go through `writeAlbum` with the
 * stamp that the caller last read, and return the new one for the next write. Little is kept in
 * the shared state: a message after some of the saves, and the new name in the album list.
 */
import type {
  AlbumCategoryRename,
  AlbumChangeStamp,
  AlbumDetailUpdate,
  AlbumRetouchMode,
  AlbumViewSettings,
  DefaultAlbumCategory,
  NewAlbumCategory,
} from '#shared/cloud-album-types';
import { failureText } from '../../lib/failure-text';
import { useAuthStore } from '../auth';
import { writeAlbum } from './album-writes';
import { ask, askForData, read, telling, told, toldList, whileBusy, write, writeForData } from './ask';
import { state } from './state';

/** An album's details, theme, retouching, categories and members. */

export const findAlbumMedia = async (albumId: number) =>
  told(
    await askForData((token) => api.cloudLink.findAlbum(token, albumId), '加载相册素材失败'),
    'ok',
    (detail) => ({ detail }),
  );

/**
 * Lets a caller carry on with the stamp of its own write. When the answer has none, `updatedAt` is
 * there but undefined.
 */
const stampOf = (answer?: { updatedAt?: AlbumChangeStamp }) => ({ updatedAt: answer?.updatedAt });

export async function updateAlbumDetail(update: AlbumDetailUpdate) {
  // `expectedUpdatedAt` stands after the spread on purpose: the stamp that `writeAlbum` passes in
  // must win over the one inside `update`.
  const answer = await whileBusy(() =>
    telling(
      writeAlbum(update.albumId, update.expectedUpdatedAt, (expectedUpdatedAt) =>
        ask((token) => api.cloudLink.updateAlbumDetail(token, { ...update, expectedUpdatedAt }), '保存失败'),
      ),
    ),
  );
  if (answer.ok) {
    state.message = '相册详情已保存';
    // Whoever opens the album before the next sync would get its old name back.
    const { albumId, albumName } = update;
    // Builds a new list in which only the saved album is a new object. An album that isn't in the
    // list changes nothing.
    state.albums = state.albums.map((album) => (album.albumId === albumId ? { ...album, albumName } : album));
  }
  return told(answer, 'ok', stampOf);
}

export async function listAlbumThemes() {
  // The catalogue is there for everybody.
  const call = (token: string) => api.cloudLink.listAlbumThemes(token);
  const failed = '加载主题失败';
  // Signed in, the usual path with a token serves. Without a session, the call is made directly
  // with an empty token, so an unsuccessful answer, absent data and a thrown error are each
  // handled below. Both paths answer with `themes`, which is an empty list on failure.
  if (useAuthStore().isLoggedIn) return toldList(await read(call, failed), 'themes');
  try {
    const { ok, message, data } = await call('');
    return ok && data
      ? { ok, message: 'ok', themes: data }
      : { ok: false, message: message || failed, themes: [] };
  } catch (error) {
    return { ok: false, message: failureText(error, failed), themes: [] };
  }
}

/**
 * The name is sent along with the theme, so a caller must pass the current one. `readAt` is the
 * stamp the album was read with; `expected` is what `writeAlbum` makes of it for this call.
 */
export async function updateAlbumTheme(
  albumId: number,
  albumName: string,
  albumThemeId: number,
  readAt?: AlbumChangeStamp,
) {
  const answer = await whileBusy(() =>
    telling(
      writeAlbum(albumId, readAt, (expected) =>
        ask(
          (token) => api.cloudLink.updateAlbumTheme(token, albumId, albumName, albumThemeId, expected),
          '保存主题失败',
        ),
      ),
    ),
  );
  if (answer.ok) state.message = '相册主题已保存';
  return told(answer, 'ok', stampOf);
}

/**
 * Unlike the two saves above, this one doesn't go through `whileBusy` and writes no success text
 * to `state.message`: the caller shows the returned message itself.
 */
export const updateAlbumRetouch = async (
  albumId: number,
  mode: AlbumRetouchMode,
  albumName: string,
  readAt?: AlbumChangeStamp,
) =>
  told(
    await writeAlbum(albumId, readAt, (expected) =>
      ask(
        (token) => api.cloudLink.updateAlbumRetouch(token, albumId, mode, albumName, expected),
        '更新修图模式失败',
      ),
    ),
    '已更新修图模式',
    stampOf,
  );

export const listBeautifyPresets = async (albumId: number) =>
  toldList(
    await ask((token) => api.cloudLink.listBeautifyPresets(token, albumId), '加载 AI 预设失败'),
    'list',
  );

/**
 * Only the outcome comes back. Which preset is bound afterwards is read with
 * `getAlbumBeautifyRecord`.
 */
export const bindBeautifyPreset = async (albumId: number, presetId: number) =>
  told(
    await ask((token) => api.cloudLink.bindBeautifyPreset(token, albumId, presetId), '绑定预设失败'),
    '已绑定 AI 预设',
  );

/** `presetId` is 0 when none is bound. */
export async function getAlbumBeautifyRecord(albumId: number) {
  const answer = await ask(
    (token) => api.cloudLink.getAlbumBeautifyRecord(token, albumId),
    '加载 AI 预设绑定失败',
  );
  // An absent or unreadable id becomes NaN and then 0, while a numeric string such as "12" becomes
  // 12. A failure carries 0 as well, so `ok` must be looked at before 0 is taken for "none bound".
  return answer.ok
    ? { ok: true, message: 'ok', presetId: Number(answer.data?.presetId) || 0 }
    : { ...answer, presetId: 0 };
}

export async function getAlbumViewSettings(albumId: number) {
  const answer = await read(
    (token) => api.cloudLink.getAlbumViewSettings(token, albumId),
    '加载浏览设置失败',
  );
  // `settings` is present in both cases and null on failure, so a screen can test that one field.
  return answer.ok ? { ok: true, message: 'ok', settings: answer.data } : { ...answer, settings: null };
}

export async function updateAlbumViewSettings(settings: AlbumViewSettings) {
  const answer = await writeForData(
    (token) => api.cloudLink.updateAlbumViewSettings(token, settings),
    '保存浏览设置失败',
  );
  if (!answer.ok) return { ...answer, settings: null };
  state.message = '浏览设置已保存';
  // Returns the settings from the answer and not the ones that were sent, so the screen continues
  // with what the service reports.
  return { ok: true, message: 'ok', settings: answer.data };
}

export const listAlbumCategories = async (albumId: number) =>
  toldList(await read((token) => api.cloudLink.listAlbumCategories(token, albumId), '加载分类失败'), 'items');

/**
 * No category list is held in the state. After this and the three changes below, a screen has to
 * call `listAlbumCategories` again or adjust its own list.
 */
export const createAlbumCategory = async (category: NewAlbumCategory) =>
  told(
    await write((token) => api.cloudLink.createAlbumCategory(token, category), '创建分类失败'),
    '已创建分类',
  );

export const renameAlbumCategory = async (rename: AlbumCategoryRename) =>
  told(await write((token) => api.cloudLink.renameAlbumCategory(token, rename), '重命名失败'), '已重命名');

export const setDefaultAlbumCategory = async (category: DefaultAlbumCategory) =>
  told(
    await write((token) => api.cloudLink.setDefaultAlbumCategory(token, category), '设为默认失败'),
    '已设为默认',
  );

/**
 * The category's id is enough here; no album is named in the call.
 */
export const deleteAlbumCategory = async (categoryId: number) =>
  told(
    await write((token) => api.cloudLink.deleteAlbumCategory(token, categoryId), '删除分类失败'),
    '已删除',
  );

export const listAlbumMembers = async (albumId: number) =>
  toldList(await read((token) => api.cloudLink.listAlbumMembers(token, albumId), '加载成员失败'), 'members');

/**
 * Takes the album as well as the user, since the removal concerns membership in that one album.
 * The caller's list of members isn't changed by it.
 */
export const removeAlbumMember = async (albumId: number, userId: number) =>
  told(
    await write((token) => api.cloudLink.removeAlbumMember(token, albumId, userId), '移除成员失败'),
    '已移除',
  );
