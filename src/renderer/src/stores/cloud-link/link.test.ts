/*
 * Runs the cloud link store together with the auth, workspace, library and progress stores against
 * a bridge registry that lives in the same process. What the main process would answer is served
 * on the registry, and what it would send by itself is pushed through it, so a test drives the
 * stores from the same side as the real bridge. `beforeEach` builds a new registry, a new Pinia
 * and a signed-in session, while `meta` and `failingPage` steer what the mark pages answer. Pushes
 * are followed by `vi.waitFor`, since their effect is not expected to be there at once.
 */
import { createPinia, setActivePinia } from 'pinia';
import { beforeEach, expect, test, vi } from 'vitest';
import { createLocalApi } from '#shared/bridge/connection';
import { createBridgeRegistry } from '#shared/bridge/registry';
import type {
  CloudAlbumSummary,
  CloudLinkSnapshot,
  CloudTransferItem,
  PhotoMetaItem,
} from '#shared/cloud-link-types';
import type { LibraryPhoto, ProjectRecord } from '#shared/library-types';
import { toasts } from '../../lib/toast';
import { useAlbumProgress } from '../album-progress';
import { useAuthStore } from '../auth';
import { useCloudLinkStore } from '.';
import { useLibraryStore } from '../library';
import { useWorkspaceStore } from '../workspace';

// Reads answer null and writes go nowhere, so a flag stored by one test can't change how the next
// one starts.
vi.stubGlobal('localStorage', { getItem: () => null, setItem() {}, removeItem() {} });

/**
 * Shared by the tests, which spread it into a new object to vary it. Many numbers below rest on
 * it: album 3 is the bound one, and `a.jpg` is its one uploaded photo.
 */
const snapshot: CloudLinkSnapshot = {
  binding: { albumId: 3, albumName: '婚礼', downloadDir: '/a' },
  enabled: true,
  transferItems: [],
  uploadedFileNames: ['a.jpg'],
  boundMachineCount: null,
  oldestPendingCtime: 1_700_000_000,
};
/** The album's photos on the service. */
let meta: PhotoMetaItem[];
/**
 * The page that answers without success. Pages are finite numbers, so Infinity means that none
 * fails.
 */
let failingPage: number;
let registry: ReturnType<typeof createBridgeRegistry>;

// The order counts: the handlers are served before the api is built on the registry, and the new
// Pinia is active before a store is asked for. The session comes last, because actions such as
// `loadAlbums` and `bindAlbum` stop early when nobody is signed in.
beforeEach(() => {
  meta = [];
  failingPage = Infinity;
  registry = createBridgeRegistry();
  // Pages count from 1: with a page size of 100, page 3 is `slice(200, 300)`, which gives 50 of
  // 250 marks. `total` stays that of the whole album on each page.
  registry.serve({
    'cloudLink:getSnapshot': () => snapshot,
    'cloudLink:setToken': () => {},
    'cloudLink:listPhotoMeta': ({ page, pageSize }) =>
      page === failingPage
        ? { ok: false }
        : {
            ok: true,
            data: { list: meta.slice((page - 1) * pageSize, page * pageSize), total: meta.length },
          },
  });
  vi.stubGlobal('api', createLocalApi(registry));
  setActivePinia(createPinia());
  useAuthStore().applySession({ token: 't', user: null });
});

/**
 * The names run from `P0.JPG` upwards, so a smaller count gives the first names of a larger one
 * again, and a later call can change the status of the same photos.
 */
const metaOf = (count: number, status: string) =>
  Array.from({ length: count }, (_, index) => ({
    fileName: `P${index}.JPG`,
    status,
    rejected: false,
    hidden: false,
  }));

test('pushes are patched into the link state that was read, and into none before', async () => {
  const link = useCloudLinkStore();
  const item: CloudTransferItem = {
    id: '0',
    kind: 'download',
    fileName: 'x',
    status: 'running',
    progress: 0,
  };
  // Bootstrapping twice must leave one set of listeners: the second call drops those of the first
  // before it subscribes.
  await link.bootstrap();
  await link.bootstrap();
  // These are 201 ids, each new one put in front, so the limit of 200 pushes out id 0. The second
  // push for id 200 replaces that item where it stands, which leaves 199 running and one failed.
  for (let id = 0; id <= 200; id++) registry.push('cloudLink:transferUpdated', { ...item, id: `${id}` });
  registry.push('cloudLink:transferUpdated', { ...item, id: '200', status: 'failed' });
  // Album 4 isn't bound, so `c.jpg` is ignored. Of the two names for album 3, `a.jpg` is known
  // already, which makes two in all.
  registry.push('cloudLink:uploaded', { albumId: 4, fileNames: ['c.jpg'] });
  registry.push('cloudLink:uploaded', { albumId: 3, fileNames: ['a.jpg', 'b.jpg'] });
  await vi.waitFor(() => expect(link.uploadedNameSet.size).toBe(2));
  expect(link.transferItems).toHaveLength(200);
  expect(link.transferItems[0]).toMatchObject({ id: '200', status: 'failed' });
  expect(link.runningCount).toBe(199);
  // Two cameras may call their photos alike: only the whole name stands for one.
  expect(['C:\\x\\a.jpg', '15000_a.jpg', 'A.jpg'].map(link.isPhotoUploaded)).toEqual([true, false, false]);
});

test('who is signed out by a login elsewhere reads so on the login page, and only once', async () => {
  const link = useCloudLinkStore();
  await link.bootstrap();
  const auth = useAuthStore();
  registry.push('cloudLink:unauthorized', '已在别处登录');
  await vi.waitFor(() => expect(auth).toMatchObject({ isLoggedIn: false, sessionNotice: '已在别处登录' }));
  auth.clearSessionNotice();
  // The first push has signed the user out, so this one must stop at the `isLoggedIn` check. The
  // snapshot is pushed after it as a marker: once `enabled` has turned false, the repeated notice
  // has had its turn, and the null below means something.
  registry.push('cloudLink:unauthorized', '已在别处登录');
  registry.push('cloudLink:snapshot', { ...snapshot, enabled: false });
  await vi.waitFor(() => expect(link.enabled).toBe(false));
  expect(auth.sessionNotice).toBeNull();
});

test('the user hears of a photo that was refused long after it was finished, and once of hundreds', async () => {
  await useCloudLinkStore().bootstrap();
  // Item 1 fails without `isLate` and must raise no toast. Items 2 and 3 are late and share one
  // toast key, so the text of the last one is all that remains.
  const refused = { kind: 'upload', status: 'failed', progress: 0, error: '相册已删除' } as const;
  registry.push('cloudLink:transferUpdated', { ...refused, id: '1', fileName: '1_a.jpg' });
  for (const id of ['2', '3'])
    registry.push('cloudLink:transferUpdated', { ...refused, id, fileName: `${id}_a.jpg`, isLate: true });
  await vi.waitFor(() => expect(toasts.map(({ text }) => text)).toEqual(['「3_a.jpg」没有回传：相册已删除']));
});

test('downloads join the open project when they are its own', async () => {
  const project = { id: 'p', kind: 'cloud', cloudAlbumId: 3 } as ProjectRecord;
  Object.assign(useWorkspaceStore(), { projects: [project], activeProjectId: 'p' });
  const added = vi.spyOn(useLibraryStore(), 'addDownloaded').mockResolvedValue();
  await useCloudLinkStore().bootstrap();
  // The push for the other album goes first. If it were wrongly imported, its call would be
  // recorded before the one that is waited for, and the exact list of calls would show it.
  registry.push('cloudLink:downloaded', { albumId: 4, paths: ['/b/2_a.jpg'] });
  registry.push('cloudLink:downloaded', { albumId: 3, paths: ['/a/1_a.jpg'] });
  await vi.waitFor(() => expect(added).toHaveBeenCalled());
  expect(added.mock.calls).toEqual([[['/a/1_a.jpg']]]);
});

test("an album's marks are read page by page, and kept when a page fails", async () => {
  const link = useCloudLinkStore();
  meta = metaOf(250, 'uploaded');
  expect((await link.loadPhotoMeta(3)).items).toHaveLength(250);
  // 250 marks reach into a third page, so two pages succeed before the failure. The answer then
  // has no items, yet the map still holds the 250 of the earlier read: a partial read must not
  // replace a full one.
  failingPage = 3;
  expect(await link.loadPhotoMeta(3)).toEqual({ ok: false, message: '加载元数据失败', items: [] });
  expect(link.photoMetaMap(3).size).toBe(250);
  failingPage = Infinity;
  // What is marked beyond the first thousands shows as well.
  meta = metaOf(5000, 'uploaded');
  expect((await link.loadPhotoMeta(3)).items).toHaveLength(5000);
});

test('of marks that are known, only what has changed is read, and the newest answer stays', async () => {
  const link = useCloudLinkStore();
  const [a, b] = metaOf(2, 'cloudPending');
  const done = { ...b, status: 'uploaded' };
  const answers = [
    { list: [a, b], total: 2, lastChange: 7 },
    { list: [done], total: 1, lastChange: 8 },
    { list: [], total: 0, lastChange: 8 },
  ];
  const asked: (number | undefined)[] = [];
  vi.spyOn(api.cloudLink, 'listPhotoMeta').mockImplementation(async (_token, _albumId, { changedAfter }) => {
    // `push` returns the new length, so the first call gets `answers[0]`. The waits are 20, 10 and
    // 0 ms, so calls that overlapped would finish in reverse order.
    const data = answers[asked.push(changedAfter) - 1];
    // The first answer takes longest.
    await new Promise((resolve) => setTimeout(resolve, 10 * (3 - asked.length)));
    return { ok: true, data };
  });
  await Promise.all([1, 2, 3].map(() => link.loadPhotoMeta(3, { changesOnly: true })));
  // All three loads start together, but each asks from the `lastChange` of the one before, which
  // is only possible when they take turns. The second answer holds just the changed photo: it
  // takes the place of the old mark, and `a` stays.
  expect(asked).toEqual([undefined, 7, 8]);
  expect([...link.photoMetaMap(3).values()]).toEqual([a, done]);
});

test('the progress of an album counts what is here and what still waits', async () => {
  const link = useCloudLinkStore();
  await link.bootstrap();
  const project = { id: 'p', kind: 'cloud', cloudAlbumId: 3, pendingCount: 10 } as ProjectRecord;
  const workspace = useWorkspaceStore();
  const photos = ['a', 'b', 'c', 'd', 'e', 'f'].map(
    (id) => ({ id, path: `/a/${id}.jpg`, name: id }) as LibraryPhoto,
  );
  const library = useLibraryStore();
  // The last two, `e` and `f`, are missing from the disk, so four of the six are here: `a` is
  // uploaded, `b` is exported and waits to go up, and `c` and `d` are still to be retouched. With
  // 10 pending on the project, 6 remain in the cloud.
  library.photos = photos.map((photo, index) => (index > 3 ? { ...photo, missing: true } : photo));
  library.exportedIds = ['b'];

  Object.assign(workspace, { projects: [project], activeProjectId: 'p' });
  const progress = useAlbumProgress();
  expect(progress.value).toMatchObject({
    cloudPending: 6,
    localPending: 2,
    retouchedPending: 1,
    retouchedPendingIds: ['b'],
    uploaded: 1,
    boundHere: true,
    oldestPendingCtime: 1_700_000_000,
  });
  // Read before the last one was downloaded.
  meta = [...metaOf(8, 'cloudPending'), { ...metaOf(1, 'cloudPending')[0], fileName: 'C.jpg' }];
  // Nine marks are pending, but `C.jpg` is the `c.jpg` that is already here, despite the capital.
  // That leaves 8, and the two local ones are not counted twice.
  await link.loadPhotoMeta(3);
  expect(progress.value).toMatchObject({ cloudPending: 8, localPending: 2 });
  registry.push('cloudLink:snapshot', { ...snapshot, boundMachineCount: 1, oldestPendingCtime: null });
  await vi.waitFor(() => expect(progress.value.cloudPending, 'the missing ones were taken out').toBe(0));
  registry.push('cloudLink:snapshot', snapshot);
  await vi.waitFor(() => expect(progress.value.cloudPending).toBe(8));
  meta = metaOf(3, 'uploaded').map((item, index) => ({
    ...item,
    hidden: index === 0,
    rejected: index === 1,
  }));
  // Three marks are uploaded on the service, and `a.jpg` is known only from this machine's
  // snapshot, so the sum is 4.
  await link.loadPhotoMeta(3);
  expect(progress.value, 'with that of this machine').toMatchObject({ uploaded: 4, packable: 2 });
  workspace.projects = [{ ...project, enableManualRetouch: false }];
  expect(progress.value).toMatchObject({ cloudPending: 0, backlogSeconds: null, isManual: false });

  expect(workspace.requestBatchExportUpload(['b'])).toMatchObject({ ok: true, count: 1 });
  workspace.projects = [{ ...project, cloudAlbumId: 4 }];
  expect(workspace.requestBatchExportUpload(['b'])).toMatchObject({ ok: false, message: '未绑定本相册' });
  // The project still points to album 4, yet the message is another one: having no photo to send
  // is noticed before the binding is.
  expect(workspace.requestBatchExportUpload([''])).toMatchObject({ message: '没有已修待回传的照片' });
});

test('an album that was joined while the list was on its way keeps its card', async () => {
  const waiting: (() => void)[] = [];
  const albums = [{ albumId: 3, albumName: '婚礼' }] as CloudAlbumSummary[];
  registry.serve({
    'cloudLink:defaultDownloadDir': (name) => `/albums/${name}`,
    'cloudLink:listAlbums': () => {
      // The list is copied when it is asked for, not when it is answered, so the first request
      // keeps an answer without album 4 however late it is released.
      const data = [...albums];
      return new Promise((resolve) => waiting.push(() => resolve({ ok: true, data })));
    },
  });
  useAuthStore().user = { id: 6 };
  const workspace = useWorkspaceStore();
  workspace.setActiveCloudUser(6);
  const settled = () => new Promise((resolve) => setTimeout(resolve, 10));
  const syncs = [workspace.syncCloudProjectsFromAlbums()];
  await settled();
  albums.push({ albumId: 4, albumName: '聚会' } as CloudAlbumSummary);
  syncs.push(workspace.syncCloudProjectsFromAlbums());
  await settled();
  // On a poor line, the last answer may come first.
  while (waiting.length > 0) {
    // Releases the newest request first. When loads take turns, only one waits at a time, and the
    // next one joins `waiting` during the pause; without turns, the older list would arrive last
    // and remove the new card.
    waiting.pop()!();
    await settled();
  }
  await Promise.all(syncs);
  expect(workspace.cloudProjects.map(({ name }) => name).sort()).toEqual(['婚礼', '聚会']);
});
