/*
 * Keeps the page's copy of the album link in step with the main process and carries out what the
 * user does with it. `bootstrap` hands over the token, reads a snapshot and then subscribes. Whole
 * snapshots, whether read, pushed or answered by an action, go through `applySnapshot`, and pushes
 * about single transfers or uploads are patched into the held snapshot by way of it too. Such
 * patches are dropped while there is no snapshot. Actions leave their outcome for the screens in
 * `state.message`, and several return it as well.
 */
import type {
  AlbumListScope,
  CloudAlbumSummary,
  CloudLinkSnapshot,
  CloudTransferItem,
  CloudUploadAnswer,
  CloudUploadJob,
} from '#shared/cloud-link-types';
import { fileNameOf } from '#shared/photo-files';
import { createQueues } from '#shared/queues';
import { toIpcSafe } from '../../lib/ipc-clone';
import { storeFlag } from '../../lib/stored-value';
import { showToast } from '../../lib/toast';
import { useAuthStore } from '../auth';
import { useLibraryStore } from '../library';
import { useWorkspaceStore } from '../workspace';
import { ask, read, telling, told, whileBusy, write, writeForData, type Told } from './ask';
import { boundAlbumId, EXPORT_AND_UPLOAD_KEY, forgetAlbums, state, uploadedNameSet } from './state';

/**
 * The transfer list grows at the front, so beyond this length the entries at its end are dropped.
 */
const MAX_TRANSFERS = 200;

type Album = Pick<CloudAlbumSummary, 'albumId' | 'albumName'>;

/**
 * The unsubscribe functions of the current listeners. They are kept outside `bootstrap` so that a
 * later call can end what an earlier one began.
 */
let subscriptions: (() => void)[] = [];

/**
 * Can be called again: the old listeners go first, or each push would be handled twice. The new
 * ones are attached only after the snapshot has been read, so when `refresh` throws, there are
 * none.
 */
export async function bootstrap() {
  teardownListeners();
  const auth = useAuthStore();
  if (auth.token) await syncToken();
  await refresh();
  subscriptions = [
    api.cloudLink.onSnapshot(applySnapshot),
    api.cloudLink.onTransferUpdated(mergeTransfer),
    api.cloudLink.onDownloaded((downloaded) => void addDownloaded(downloaded)),
    api.cloudLink.onUploaded(mergeUploaded),
    api.cloudLink.onNewToken((token) => auth.applyNewToken(token)),
    api.cloudLink.onUnauthorized((reason) => {
      // The page may have heard it first.
      if (!auth.isLoggedIn) return;
      state.message = '登录已失效，请重新登录后继续云空间联动';
      // The reason goes on to the auth store, where the login page finds it as `sessionNotice`.
      // This also ends `isLoggedIn`, which makes a repeated push stop at the check above.
      auth.handleSessionEvicted(reason);
    }),
  ];
}

export function teardownListeners() {
  for (const unsubscribe of subscriptions) unsubscribe();
  subscriptions = [];
}

export async function syncToken() {
  await api.cloudLink.setToken?.(useAuthStore().token);
}

/**
 * A failed read is thrown to the caller, and the held snapshot stays as it was.
 */
export async function refresh() {
  applySnapshot(await api.cloudLink.getSnapshot());
}

function applySnapshot(snapshot: CloudLinkSnapshot) {
  const before = state.snapshot;
  const names = before?.uploadedFileNames;
  // What follows from the names is long to compute, and they seldom change.
  const areSame = names !== undefined && isEqualList(names, snapshot.uploadedFileNames);
  // Keeps the old array when the names are equal, so that computed values which depend on it see
  // no change. Pushed progress of a transfer would otherwise set off that work time after time.
  state.snapshot = areSame ? { ...snapshot, uploadedFileNames: names } : snapshot;

  const { problem, enabled } = snapshot;
  // Each snapshot repeats a problem for as long as it lasts, so only a new text is reported. When
  // it has gone and comes back, `before.problem` differs again and it is told once more.
  if (!problem || problem === before?.problem) return;
  state.message = problem;
  // It was lost, or switched off, and nobody may be looking at the link.
  if (!before || (before.enabled && !enabled)) showToast(problem, { tone: 'error', duration: 8000 });
}

/**
 * Order counts: the same names in another order are a change, which costs a recomputation but is
 * never wrong.
 */
const isEqualList = (a: readonly string[], b: readonly string[]) =>
  a.length === b.length && a.every((text, index) => text === b[index]);

function mergeTransfer(item: CloudTransferItem) {
  if (item.isLate) {
    // Comes before the check for a snapshot, so the user hears of it even when the link state
    // hasn't been read. The shared key lets a newer toast replace the last one instead of piling
    // up.
    const text = `「${item.fileName}」没有回传：${item.error}`;
    showToast(text, { tone: 'error', duration: 8000, key: 'late-upload' });
  }
  const { snapshot } = state;
  if (!snapshot) return;
  const isKnown = snapshot.transferItems.some(({ id }) => id === item.id);
  // A known transfer is replaced where it stands, so rows don't jump with each step of progress.
  // Only a new one goes to the front.
  const items = isKnown
    ? snapshot.transferItems.map((held) => (held.id === item.id ? item : held))
    : [item, ...snapshot.transferItems];
  applySnapshot({ ...snapshot, transferItems: items.slice(0, MAX_TRANSFERS) });
}

/** An album that isn't open finds its photos when it is opened. */
async function addDownloaded({ albumId, paths }: { albumId: number; paths: string[] }) {
  const workspace = useWorkspaceStore();
  const project = workspace.activeProject;
  if (paths.length === 0) return;
  // Covers no open project, a project that isn't a cloud one and the project of another album.
  // Their photos are only noted by number.
  if (project?.kind !== 'cloud' || project.cloudAlbumId !== albumId) {
    return workspace.noteOriginals(albumId, paths.length);
  }
  // The subscriber discards this promise, so a failed import is caught here; nobody else would
  // handle it.
  try {
    await useLibraryStore().addDownloaded(paths);
  } catch (error) {
    console.error('[cloud-link] import downloaded paths failed', error);
  }
}

function mergeUploaded({ albumId, fileNames }: { albumId: number; fileNames: string[] }) {
  const { snapshot } = state;
  if (snapshot?.binding?.albumId !== albumId) return;
  const uploadedFileNames = [...new Set([...snapshot.uploadedFileNames, ...fileNames])];
  // The union can only grow. With `a.jpg` held and `a.jpg` and `b.jpg` pushed, it goes from 1 to 2
  // and is applied; with `a.jpg` alone it stays at 1, and nothing is touched.
  if (uploadedFileNames.length > snapshot.uploadedFileNames.length) {
    applySnapshot({ ...snapshot, uploadedFileNames });
  }
}

/** Whether this machine works for that album. */
export const isBoundTo = (albumId: number | undefined): boolean =>
  albumId !== undefined && boundAlbumId.value === albumId;

/** Why a photo that was exported for that album can't go there any more; null when it can. */
export function whatKeepsFrom(albumId: number): string | null {
  // The login is looked at first, so someone signed out is told so even when the binding has
  // changed too.
  if (!useAuthStore().isLoggedIn) return '登录已失效';
  return isBoundTo(albumId) ? null : '绑定的相册已更换';
}

export function openPanel() {
  state.panelOpen = true;
  // Neither read is awaited: the panel opens at once, and each part fills in or fails without the
  // other.
  refresh().catch((error) => console.error('[cloud-link] the link state could not be read:', error));
  void loadAlbums();
}

export function closePanel() {
  state.panelOpen = false;
}

export function setExportAndUpload(on: boolean) {
  state.exportAndUpload = on;
  storeFlag(EXPORT_AND_UPLOAD_KEY, on);
}

/** By session: the newest list must come last. */
const albumLoads = createQueues<number>();

/** The outcome is in `albums`, `albumsStatus` and `message`. Answers the list that was read; null without one. */
export const loadAlbums = (scope: AlbumListScope = 'manual') =>
  albumLoads.inTurn(useAuthStore().sessionNumber, () => readAlbums(scope));

async function readAlbums(scope: AlbumListScope): Promise<readonly CloudAlbumSummary[] | null> {
  const auth = useAuthStore();
  if (!auth.isLoggedIn) {
    forgetAlbums();
    return null;
  }
  // Requests can outlast a session. When the number has changed by the time of the answer, the
  // list belongs to the earlier session, and storing it would undo what `forgetAlbums` cleared at
  // the change.
  const session = auth.sessionNumber;
  state.albumsStatus = 'loading';
  state.message = null;
  const answer = await read((token) => api.cloudLink.listAlbums(token, scope), '获取相册失败');
  if (session !== auth.sessionNumber) return null;
  if (!answer.ok) {
    // `state.albums` isn't touched here, so an earlier list of the same session stays beside the
    // error.
    state.albumsStatus = 'error';
    state.message = answer.message;
    return null;
  }
  state.albums = answer.data;
  state.albumsStatus = 'ready';
  return answer.data;
}

export async function bindAlbum({ albumId, albumName }: Album, downloadDir?: string): Promise<boolean> {
  if (!useAuthStore().isLoggedIn) return false;
  state.message = null;
  const answer = await writeForData(
    (token) => api.cloudLink.bindAlbum({ token, albumId, albumName, downloadDir }),
    '绑定失败',
  );
  if (!answer.ok) return false;
  applySnapshot(answer.data);
  const { binding } = answer.data;
  // The folder is taken from the answer, not from the argument, which may be undefined when the
  // album's own folder is used.
  if (binding) useWorkspaceStore().followAlbumFolder(binding.albumId, binding.downloadDir);
  state.message = `已绑定「${albumName}」`;
  return true;
}

/** Without a chosen folder, the album's own one takes its originals. */
export async function pickAndBind(album: Album): Promise<boolean> {
  const folder = await api.cloudLink.pickDownloadDir(album.albumName);
  return bindAlbum(album, folder ?? undefined);
}

export async function unbindAlbum(): Promise<void> {
  const { data } = await api.cloudLink.unbindAlbum();
  if (data) applySnapshot(data);
  state.message = '已解除相册绑定';
}

export async function setEnabled(on: boolean): Promise<boolean> {
  const answer = await writeForData((token) => api.cloudLink.setEnabled(token, on), '切换失败');
  if (!answer.ok) return false;
  applySnapshot(answer.data);
  state.message = on ? '云空间联动已开启' : '云空间联动已关闭';
  return true;
}

export async function pollNow(): Promise<Told> {
  const answer = await write((token) => api.cloudLink.pollNow(token), '轮询失败');
  if (!answer.ok) return answer;
  if (answer.data) applySnapshot(answer.data);
  state.message = '已立即同步一次';
  return told(answer, state.message);
}

/** Takes the id of a transfer that failed. */
export async function retry(itemId: string): Promise<void> {
  const answer = await telling(ask((token) => api.cloudLink.retry(token, itemId), '重试失败'));
  // An answer without data leaves the held snapshot alone; the transfer's new state then has to
  // come as a push.
  if (answer.ok && answer.data) applySnapshot(answer.data);
}

/** To the bound album. True when every photo went up. */
export async function uploadExportedPaths(jobs: CloudUploadJob[]): Promise<boolean> {
  // Nothing bound or nothing to send gives false, so false doesn't always mean that an upload was
  // tried.
  const albumId = boundAlbumId.value;
  if (!albumId || jobs.length === 0) return false;
  const answer = await uploadToAlbum(albumId, jobs);
  return answer.ok && answer.result.failed === 0;
}

/** Ok also when some of the photos failed: `result` tells how many. */
export function uploadToAlbum(
  albumId: number,
  jobs: CloudUploadJob[],
): Promise<Told<{ result: CloudUploadAnswer }>> {
  return whileBusy(async () => {
    // The jobs may be or contain Vue proxies, which the structured clone between processes
    // refuses, hence the conversion before the call.
    const call = (token: string) => api.cloudLink.upload(token, albumId, toIpcSafe(jobs));
    const answer = await telling(ask(call, '上传失败'));
    if (!answer.ok) return answer;
    // Counts that are absent become 0. With 3 and 1, both texts are joined by a comma; with 0 and
    // 0, both are filtered out and the plain closing text is used.
    const { succeeded = 0, failed = 0 } = answer.data ?? {};
    const texts = [
      succeeded > 0 && `已回传 ${succeeded} 张到美颜无水印`,
      failed > 0 && `${failed} 张上传失败`,
    ];
    state.message = texts.filter(Boolean).join('，') || '上传完成';
    await refresh();
    return told(answer, state.message, () => ({ result: { succeeded, failed } }));
  });
}

/**
 * Compares the whole name, capitals included: with `a.jpg` uploaded, `A.jpg` and `15000_a.jpg` are
 * not.
 */
export const isUploadedFileName = (fileName: string): boolean => uploadedNameSet.value.has(fileName);

/** Takes a path or a file name. */
export const isPhotoUploaded = (photo: string): boolean => isUploadedFileName(fileNameOf(photo));
