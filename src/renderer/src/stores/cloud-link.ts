import { defineStore } from 'pinia';
import { computed, ref, shallowRef, watch } from 'vue';
import type { AuthResult } from '#shared/auth-types';
import {
  type AlbumListScope,
  type CategoryMove,
  type CloudAlbumSummary,
  type CloudLinkSnapshot,
  type CloudTransferItem,
  type CloudUploadJob,
  type PhotoClaim,
  type PhotoMetaItem,
  type PhotoMetaUpdate,
} from '#shared/cloud-link-types';
import { fileNameOf } from '#shared/photo-files';
import { failureText } from '../lib/failure-text';
import { toIpcSafe } from '../lib/ipc-clone';
import { loadStoredFlag, storeFlag } from '../lib/stored-value';
import { useAuthStore, type LoadStatus } from './auth';
import { useLibraryStore } from './library';

const EXPORT_AND_UPLOAD_KEY = 'pellux-studio.cloud-link.export-and-upload';
const NO_SESSION_TEXT = '请先登录与 App 相同的账号';
const MAX_TRANSFERS = 200;
const META_PAGE_SIZE = 100;
const MAX_META_PAGES = 20;

/** Where it fails, `message` is for the user. */
type Outcome<Data> = { ok: true; message?: string; data: Data } | { ok: false; message: string };

interface AskOptions {
  /** What the user reads when the service gives no reason. */
  failed: string;
  /** Holds `busy`, and tells a failure in `message` too. */
  write?: boolean;
}

/** The page's one gateway to the album service and to the main process's link with an album. */
export const useCloudLinkStore = defineStore('cloudLink', () => {
  const auth = useAuthStore();

  const snapshot = shallowRef<CloudLinkSnapshot | null>(null);
  const albums = shallowRef<CloudAlbumSummary[]>([]);
  const albumsStatus = ref<LoadStatus>('idle');
  const panelOpen = ref(false);
  const exportAndUpload = ref(loadStoredFlag(EXPORT_AND_UPLOAD_KEY));
  /** The last result of a link or write action. */
  const message = ref<string | null>(null);
  const runningWrites = ref(0);
  /** By album id, then by lower-cased file name. */
  const photoMetaByAlbum = shallowRef<ReadonlyMap<number, ReadonlyMap<string, PhotoMetaItem>>>(new Map());
  /** Photos that other machines hold, by lower-cased file name. */
  const foreignClaims = shallowRef<ReadonlyMap<string, PhotoClaim>>(new Map());

  const busy = computed(() => runningWrites.value > 0);
  const binding = computed(() => snapshot.value?.binding ?? null);
  const enabled = computed(() => snapshot.value?.enabled ?? false);
  const transferItems = computed(() => snapshot.value?.transferItems ?? []);
  const failedItems = computed(() => transferItems.value.filter(({ status }) => status === 'failed'));
  const runningCount = computed(
    () => transferItems.value.filter(({ status }) => status === 'running' || status === 'queued').length,
  );
  const uploadedNameSet = computed<ReadonlySet<string>>(() => new Set(snapshot.value?.uploadedFileNames));

  let subscriptions: (() => void)[] = [];

  // The list belongs to the account that was signed in when it was read.
  watch(
    () => auth.sessionNumber,
    () => {
      albums.value = [];
      albumsStatus.value = 'idle';
    },
    { flush: 'sync' },
  );

  async function whileBusy<Result>(work: () => Promise<Result>): Promise<Result> {
    runningWrites.value++;
    try {
      return await work();
    } finally {
      runningWrites.value--;
    }
  }

  /** A bridge call that fails passes on to the caller. */
  async function ask<Data>(
    call: (token: string) => Promise<AuthResult<Data>>,
    { failed, write = false }: AskOptions,
  ): Promise<Outcome<Data | undefined>> {
    const answer = await (write ? whileBusy(() => auth.ask(call)) : auth.ask(call));
    if (!answer) return { ok: false, message: NO_SESSION_TEXT };
    if (answer.ok) return { ok: true, message: answer.message, data: answer.data };
    const text = answer.message || failed;
    if (write) message.value = text;
    return { ok: false, message: text };
  }

  /** For operations whose answer means nothing without its data. */
  async function askForData<Data>(
    call: (token: string) => Promise<AuthResult<Data>>,
    options: AskOptions,
  ): Promise<Outcome<Data>> {
    const answer = await ask(call, options);
    if (!answer.ok) return answer;
    if (answer.data != null) return { ...answer, data: answer.data };
    const text = answer.message || options.failed;
    if (options.write) message.value = text;
    return { ok: false, message: text };
  }

  /** A failed bridge call becomes an answer like any other. */
  async function caught<Data>(work: Promise<Outcome<Data>>, failed: string): Promise<Outcome<Data>> {
    return work.catch((error) => ({ ok: false, message: failureText(error, failed) }));
  }

  async function bootstrap() {
    teardownListeners();
    if (auth.token) await api.cloudLink.setToken?.(auth.token);
    await refresh();
    subscriptions = [
      api.cloudLink.onSnapshot((next) => (snapshot.value = next)),
      api.cloudLink.onTransferUpdated(mergeTransfer),
      api.cloudLink.onDownloaded(({ paths }) => void addDownloaded(paths)),
      api.cloudLink.onUploaded(({ fileNames }) => mergeUploaded(fileNames)),
      api.cloudLink.onNewToken((token) => auth.applyNewToken(token)),
      api.cloudLink.onUnauthorized(() => {
        message.value = '登录已失效，请重新登录后继续云空间联动';
        auth.clearLocalSession();
      }),
    ];
  }

  function teardownListeners() {
    for (const unsubscribe of subscriptions) unsubscribe();
    subscriptions = [];
  }

  async function refresh() {
    snapshot.value = await api.cloudLink.getSnapshot();
  }

  function mergeTransfer(item: CloudTransferItem) {
    if (!snapshot.value) return;
    const known = snapshot.value.transferItems.some(({ id }) => id === item.id);
    const items = known
      ? snapshot.value.transferItems.map((held) => (held.id === item.id ? item : held))
      : [item, ...snapshot.value.transferItems];
    snapshot.value = { ...snapshot.value, transferItems: items.slice(0, MAX_TRANSFERS) };
  }

  async function addDownloaded(paths: string[]) {
    if (paths.length === 0) return;
    try {
      await useLibraryStore().addPathsFromDrop(paths);
    } catch (error) {
      console.error('[cloud-link] import downloaded paths failed', error);
    }
  }

  function mergeUploaded(fileNames: string[]) {
    if (!snapshot.value) return;
    const names = new Set([...snapshot.value.uploadedFileNames, ...fileNames]);
    snapshot.value = { ...snapshot.value, uploadedFileNames: [...names] };
  }

  function openPanel() {
    panelOpen.value = true;
    refresh().catch((error) => console.error('[cloud-link] the link state could not be read:', error));
    void loadAlbums();
  }

  function closePanel() {
    panelOpen.value = false;
  }

  function setExportAndUpload(on: boolean) {
    exportAndUpload.value = on;
    storeFlag(EXPORT_AND_UPLOAD_KEY, on);
  }

  /** The outcome is in `albums`, `albumsStatus` and `message`. */
  async function loadAlbums(scope: AlbumListScope = 'manual'): Promise<void> {
    if (!auth.isLoggedIn) {
      albums.value = [];
      albumsStatus.value = 'idle';
      return;
    }
    const session = auth.sessionNumber;
    albumsStatus.value = 'loading';
    message.value = null;
    const failed = '获取相册失败';
    const answer = await caught(
      askForData((token) => api.cloudLink.listAlbums(token, scope), { failed }),
      failed,
    );
    if (session !== auth.sessionNumber) return;
    if (answer.ok) {
      albums.value = answer.data;
      albumsStatus.value = 'ready';
    } else {
      albumsStatus.value = 'error';
      message.value = answer.message;
    }
  }

  async function bindAlbum(
    { albumId, albumName }: Pick<CloudAlbumSummary, 'albumId' | 'albumName'>,
    downloadDir?: string,
  ): Promise<boolean> {
    if (!auth.isLoggedIn) return false;
    message.value = null;
    const answer = await askForData(
      (token) => api.cloudLink.bindAlbum({ token, albumId, albumName, downloadDir }),
      { failed: '绑定失败', write: true },
    );
    if (!answer.ok) return false;
    snapshot.value = answer.data;
    message.value = `已绑定「${albumName}」`;
    return true;
  }

  async function setEnabled(on: boolean): Promise<boolean> {
    const answer = await askForData((token) => api.cloudLink.setEnabled(token, on), {
      failed: '切换失败',
      write: true,
    });
    if (!answer.ok) return false;
    snapshot.value = answer.data;
    message.value = on ? '云空间联动已开启' : '云空间联动已关闭';
    return true;
  }

  async function pollNow(): Promise<void> {
    const answer = await ask((token) => api.cloudLink.pollNow(token), { failed: '轮询失败', write: true });
    if (!answer.ok) return;
    if (answer.data) snapshot.value = answer.data;
    message.value = '已立即同步一次';
  }

  /** True when every photo went up. */
  async function uploadExportedPaths(jobs: CloudUploadJob[]): Promise<boolean> {
    const albumId = binding.value?.albumId;
    if (!albumId || jobs.length === 0) return false;
    return whileBusy(async () => {
      const answer = await ask((token) => api.cloudLink.upload(token, albumId, toIpcSafe(jobs)), {
        failed: '上传失败',
        write: true,
      });
      if (!answer.ok) return false;
      const { succeeded = 0, failed = 0 } = answer.data ?? {};
      message.value = succeeded > 0 ? `已回传 ${succeeded} 张到美颜无水印` : '上传完成';
      await refresh();
      return failed === 0;
    });
  }

  /** Takes a path or a file name. */
  function isPhotoUploaded(photo: string): boolean {
    return uploadedNameSet.value.has(fileNameOf(photo));
  }

  /** What another machine holds; takes a path or a file name. */
  function foreignClaimOfPhoto(photo: string): PhotoClaim | null {
    return foreignClaims.value.get(fileNameOf(photo).trim().toLowerCase()) ?? null;
  }

  async function findAlbumMedia(albumId: number) {
    const answer = await askForData((token) => api.cloudLink.findAlbum(token, albumId), {
      failed: '加载相册素材失败',
    });
    return answer.ok ? { ok: true, message: 'ok', detail: answer.data } : answer;
  }

  async function joinAlbumByInviteCode(inviteCode: string): Promise<{ ok: boolean; message: string }> {
    if (!auth.isLoggedIn) return { ok: false, message: NO_SESSION_TEXT };
    const code = inviteCode.trim();
    if (!code) return { ok: false, message: '邀请码无效' };
    message.value = null;
    const failed = '加入失败';
    const answer = await caught(
      ask((token) => api.cloudLink.joinAlbumByInviteCode(token, code), { failed, write: true }),
      failed,
    );
    const text = answer.ok ? answer.message || answer.data?.message || '加入成功' : answer.message;
    message.value = text;
    return { ok: answer.ok, message: text };
  }

  async function listDeletedAlbums() {
    const failed = '加载回收站失败';
    const answer = await caught(
      askForData((token) => api.cloudLink.listDeletedAlbums(token), { failed }),
      failed,
    );
    return answer.ok ? { ok: true, message: 'ok', items: answer.data } : { ...answer, items: [] };
  }

  const albumChange =
    (
      call: (token: string, albumId: number) => Promise<AuthResult>,
      { done, failed }: { done: string; failed: string },
    ) =>
    async (albumId: number): Promise<{ ok: boolean; message: string }> => {
      const answer = await ask((token) => call(token, albumId), { failed, write: true });
      return answer.ok ? { ok: true, message: done } : answer;
    };

  const trashCloudAlbum = albumChange((token, albumId) => api.cloudLink.trashCloudAlbum(token, albumId), {
    done: '已移入云端回收站',
    failed: '移入回收站失败',
  });
  const restoreDeletedAlbum = albumChange(
    (token, albumId) => api.cloudLink.restoreDeletedAlbum(token, albumId),
    { done: '已还原', failed: '还原失败' },
  );
  const purgeDeletedAlbum = albumChange((token, albumId) => api.cloudLink.purgeDeletedAlbum(token, albumId), {
    done: '已彻底删除',
    failed: '彻底删除失败',
  });

  async function listAlbumCategories(albumId: number) {
    const failed = '加载分类失败';
    const answer = await caught(
      askForData((token) => api.cloudLink.listAlbumCategories(token, albumId), { failed }),
      failed,
    );
    return answer.ok ? { ok: true, message: 'ok', items: answer.data } : { ...answer, items: [] };
  }

  const photoMetaMap = (albumId: number): ReadonlyMap<string, PhotoMetaItem> =>
    photoMetaByAlbum.value.get(albumId) ?? new Map();

  async function loadPhotoMeta(albumId: number, { includeHidden = true } = {}) {
    const failed = '加载元数据失败';
    const items: PhotoMetaItem[] = [];
    let total = Infinity;
    for (let page = 1; items.length < total && page <= MAX_META_PAGES; page++) {
      const query = { page, pageSize: META_PAGE_SIZE, includeHidden };
      const answer = await caught(
        askForData((token) => api.cloudLink.listPhotoMeta(token, albumId, query), { failed }),
        failed,
      );
      if (!answer.ok) return { ...answer, items: [] };
      items.push(...answer.data.list);
      total = answer.data.total;
      if (answer.data.list.length === 0) break;
    }
    const byName = new Map(items.map((item) => [item.fileName.toLowerCase(), item]));
    photoMetaByAlbum.value = new Map(photoMetaByAlbum.value).set(albumId, byName);
    return { ok: true, message: 'ok', items };
  }

  async function batchUpdatePhotoMeta(update: PhotoMetaUpdate) {
    return whileBusy(async () => {
      const answer = await askForData(
        (token) => api.cloudLink.batchUpdatePhotoMeta(token, toIpcSafe(update)),
        { failed: '更新失败', write: true },
      );
      if (!answer.ok) return answer;
      await loadPhotoMeta(update.albumId);
      const { updated } = answer.data;
      message.value = `已更新 ${updated} 张`;
      return { ok: true, message: message.value, updated };
    });
  }

  async function moveToCategory(move: CategoryMove) {
    const answer = await askForData((token) => api.cloudLink.moveToCategory(token, toIpcSafe(move)), {
      failed: '移动到分类失败',
      write: true,
    });
    if (!answer.ok) return answer;
    const { moved, skipped } = answer.data;
    message.value = `已移动 ${moved} 个文件${skipped > 0 ? `（跳过 ${skipped}）` : ''}`;
    return { ok: true, message: message.value, result: answer.data };
  }

  return {
    snapshot,
    albums,
    albumsStatus,
    panelOpen,
    exportAndUpload,
    message,
    busy,
    photoMetaByAlbum,
    foreignClaims,
    binding,
    enabled,
    transferItems,
    failedItems,
    runningCount,
    uploadedNameSet,
    bootstrap,
    teardownListeners,
    refresh,
    openPanel,
    closePanel,
    setExportAndUpload,
    loadAlbums,
    bindAlbum,
    setEnabled,
    pollNow,
    uploadExportedPaths,
    isPhotoUploaded,
    foreignClaimOfPhoto,
    findAlbumMedia,
    joinAlbumByInviteCode,
    listDeletedAlbums,
    trashCloudAlbum,
    restoreDeletedAlbum,
    purgeDeletedAlbum,
    listAlbumCategories,
    photoMetaMap,
    loadPhotoMeta,
    batchUpdatePhotoMeta,
    moveToCategory,
  };
});
