import { photoNameKey } from '#shared/album-photo-names';
import type {
  CategoryMove,
  CategoryMoveAnswer,
  PhotoMetaItem,
  PhotoMetaUpdate,
} from '#shared/cloud-link-types';
import { createQueues } from '#shared/queues';
import { toIpcSafe } from '../../lib/ipc-clone';
import { askForData, read, telling, told, whileBusy, writeForData, type Told } from './ask';
import { state } from './state';

const PAGE_SIZE = 100;
/** Far above any album: only a service that never comes to an end is left there. */
const MAX_PAGES = 200;

export const photoMetaMap = (albumId: number): ReadonlyMap<string, PhotoMetaItem> =>
  state.photoMetaByAlbum.get(albumId) ?? new Map();

/** Up to which change of the album's photos their marks are known. */
const knownUpTo = new WeakMap<ReadonlyMap<string, PhotoMetaItem>, number>();
/** By album: the newest answers must come last. */
const loads = createQueues<number>();

export interface LoadOptions {
  includeHidden?: boolean;
  /** Reads only what has changed since, where the service can tell. */
  changesOnly?: boolean;
}

/** What was known of the album stays when a page fails. */
export const loadPhotoMeta = (albumId: number, options?: LoadOptions) =>
  loads.inTurn(albumId, () => readPhotoMeta(albumId, options));

async function readPhotoMeta(albumId: number, { includeHidden = true, changesOnly }: LoadOptions = {}) {
  const known = photoMetaMap(albumId);
  const changedAfter = changesOnly ? knownUpTo.get(known) : undefined;
  const items: PhotoMetaItem[] = [];
  let total = Infinity;
  let lastChange: number | undefined;
  for (let page = 1; items.length < total && page <= MAX_PAGES; page++) {
    const query = { page, pageSize: PAGE_SIZE, includeHidden, ...(changedAfter && { changedAfter }) };
    const answer = await read(
      (token) => api.cloudLink.listPhotoMeta(token, albumId, query),
      '加载元数据失败',
    );
    if (!answer.ok) return { ...answer, items: [] };
    items.push(...answer.data.list);
    total = answer.data.total;
    // What changes while the other pages are read is read again the next time.
    lastChange ??= answer.data.lastChange;
    if (answer.data.list.length === 0) break;
  }
  if (!changedAfter || items.length > 0) {
    const byName = new Map(changedAfter ? known : []);
    for (const item of items) byName.set(photoNameKey(item.fileName), item);
    if (lastChange && includeHidden) knownUpTo.set(byName, lastChange);
    state.photoMetaByAlbum = new Map(state.photoMetaByAlbum).set(albumId, byName);
  }
  return { ok: true, message: 'ok', items, lastChange };
}

export function batchUpdatePhotoMeta(update: PhotoMetaUpdate): Promise<Told<{ updated: number }>> {
  return whileBusy(async () => {
    const call = (token: string) => api.cloudLink.batchUpdatePhotoMeta(token, toIpcSafe(update));
    const answer = await telling(askForData(call, '更新失败'));
    if (!answer.ok) return answer;
    await loadPhotoMeta(update.albumId, { changesOnly: true });
    state.message = `已更新 ${answer.data.updated} 张`;
    return told(answer, state.message, ({ updated }) => ({ updated }));
  });
}

export async function moveToCategory(move: CategoryMove): Promise<Told<{ result: CategoryMoveAnswer }>> {
  const answer = await writeForData(
    (token) => api.cloudLink.moveToCategory(token, toIpcSafe(move)),
    '移动到分类失败',
  );
  if (!answer.ok) return answer;
  const { moved, skipped } = answer.data;
  state.message = `已移动 ${moved} 个文件${skipped > 0 ? `（跳过 ${skipped}）` : ''}`;
  return told(answer, state.message, (result) => ({ result }));
}
