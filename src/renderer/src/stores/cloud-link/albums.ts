import type { CloudAlbumDetail, NewCloudAlbum } from '#shared/cloud-album-types';
import { useAuthStore } from '../auth';
import {
  ask,
  askForData,
  caught,
  NO_SESSION,
  read,
  telling,
  told,
  toldList,
  whileBusy,
  write,
  type Told,
} from './ask';
import { state } from './state';

/** An album begins, is joined, is handed over, and ends. */

/** Only its owner may change it. */
export function isOwnAlbum({ ownerUserId }: CloudAlbumDetail): boolean {
  const { user } = useAuthStore();
  return !(ownerUserId > 0) || user?.id === undefined || ownerUserId === user.id;
}

export async function createAlbum(album: NewCloudAlbum) {
  state.message = null;
  const failed = '创建失败';
  const call = (token: string) => api.cloudLink.createAlbum(token, album);
  const answer = await whileBusy(() => telling(caught(askForData(call, failed), failed)));
  return told(answer, '创建成功', (created) => ({ album: created }));
}

export async function joinAlbumByInviteCode(inviteCode: string): Promise<Told> {
  if (!useAuthStore().isLoggedIn) return NO_SESSION;
  const code = inviteCode.trim();
  if (!code) return { ok: false, message: '邀请码无效' };
  state.message = null;
  const failed = '加入失败';
  const call = (token: string) => api.cloudLink.joinAlbumByInviteCode(token, code);
  const answer = await whileBusy(() => telling(caught(ask(call, failed), failed)));
  if (!answer.ok) return answer;
  state.message = answer.message || answer.data?.message || '加入成功';
  return told(answer, state.message);
}

export const trashCloudAlbum = async (albumId: number) =>
  told(
    await write((token) => api.cloudLink.trashCloudAlbum(token, albumId), '移入回收站失败'),
    '已移入云端回收站',
  );

export const listDeletedAlbums = async () =>
  toldList(await read((token) => api.cloudLink.listDeletedAlbums(token), '加载回收站失败'), 'items');

export const restoreDeletedAlbum = async (albumId: number) =>
  told(await write((token) => api.cloudLink.restoreDeletedAlbum(token, albumId), '还原失败'), '已还原');

export const purgeDeletedAlbum = async (albumId: number) =>
  told(await write((token) => api.cloudLink.purgeDeletedAlbum(token, albumId), '彻底删除失败'), '已彻底删除');

export async function createPackTask(albumId: number) {
  const failed = '创建打包任务失败';
  const call = (token: string) => api.cloudLink.createPackTask(token, albumId);
  const answer = await whileBusy(() => telling(caught(askForData(call, failed), failed)));
  return told(answer, '打包任务已创建', (task) => ({ task }));
}

/** `task` is null when the album has none. */
export async function getPackTask(albumId: number) {
  const failed = '查询打包状态失败';
  const answer = await caught(
    ask((token) => api.cloudLink.getPackTask(token, albumId), failed),
    failed,
  );
  return answer.ok ? { ok: true, message: 'ok', task: answer.data ?? null } : { ...answer, task: null };
}
