/*
 * Runs the album settings store against a bridge whose handlers answer from memory, with fake
 * timers, so that the order of saves can be steered step by step. The handlers record what is sent
 * and take their next answer from variables that a test may change while it runs. Everything is
 * set up anew before each test except the album counter. Most cases change a draft, let the save
 * delay pass, and then look at what went out and at what the store shows.
 */
import { createPinia, setActivePinia } from 'pinia';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createLocalApi } from '#shared/bridge/connection';
import { createBridgeRegistry } from '#shared/bridge/registry';
import type { AlbumDetailUpdate, AlbumViewSettings, CloudAlbumDetail } from '#shared/cloud-album-types';
import type { ProjectRecord } from '#shared/library-types';
import { toasts } from '../lib/toast';
import { toDatetimeLocalValue, useAlbumWorkbenchStore } from './album-workbench';
import { useAuthStore } from './auth';
import { useCloudLinkStore } from './cloud-link';
import { useWorkspaceStore } from './workspace';

/**
 * Outlives `startApplication`, so a test can end the application and find its kept changes again;
 * `beforeEach` empties it between tests.
 */
const stored = new Map<string, string>();
vi.stubGlobal('localStorage', {
  getItem: (key: string) => stored.get(key) ?? null,
  setItem: (key: string, text: string) => stored.set(key, text),
  removeItem: (key: string) => stored.delete(key),
});

/**
 * The seven seconds in the start time matter: a draft holds times to the minute, so a save that
 * sent the draft's own text would lose them. The id is left out because the handler puts in the
 * one that was asked for.
 */
const ALBUM = {
  ownerUserId: 1,
  albumName: '婚礼',
  activityStartTime: '2026-07-20T00:00:07+08:00',
  activityEndTime: '2026-07-21T00:00:00+08:00',
  albumAddress: '',
  description: '',
  hasPassword: false,
  password: '',
  openScreenImage: '',
  prefaceImage: '',
  prefaceVideo: '',
  shareCoverImage: '',
  invitationCode: 'AB12',
  enableManualRetouch: true,
  updatedAt: 1,
} as unknown as CloudAlbumDetail;
const SETTINGS = { id: 0, displayEnabled: true, manualViewCount: 0, autoIncreaseEnabled: false };
const browse = { ...SETTINGS, increaseHours: 0, hourlyIncreaseRate: 0, estimatedIncrease: 0 };

const PRESETS = [
  { id: 7, styleName: '清透' },
  { id: 8, styleName: '胶片', type: '官方' },
];

let sent: AlbumDetailUpdate[];
/**
 * Answers for the coming detail saves, taken from the front. An empty queue, or an answer that
 * resolves to nothing, counts as success.
 */
let answers: (() => unknown)[];
let viewSettings: (albumId: number) => { ok: boolean; data?: AlbumViewSettings };
let boundPreset: number;
let bindAnswer: { ok: boolean; message?: string };

/** What is stored stays. */
function startApplication() {
  // A fresh Pinia makes the stores start over, as after a restart: drafts, timers and pending
  // saves of the old store are unknown to the new one.
  setActivePinia(createPinia());
  useAuthStore().applySession({ token: 't', user: null });
}

beforeEach(async () => {
  // Must come before a store sets its save timer, or the tests could not move that timer forward.
  vi.useFakeTimers();
  stored.clear();
  sent = [];
  answers = [];
  viewSettings = (albumId) => ({ ok: true, data: { ...browse, albumId } });
  boundPreset = 0;
  bindAnswer = { ok: true };
  const registry = createBridgeRegistry();
  registry.serve({
    'cloudLink:setToken': () => {},
    'cloudLink:findAlbum': ({ albumId }) => ({ ok: true, data: { ...ALBUM, albumId } }),
    'cloudLink:getAlbumViewSettings': ({ albumId }) => viewSettings(albumId),
    'cloudLink:updateAlbumDetail': async ({ token: _, ...update }) => {
      sent.push(update);
      // The default stamp is one more than the number of saves so far: the album starts at 1, so
      // the first save answers 2 and the second 3.
      return ((await answers.shift()?.()) ?? { ok: true, data: { updatedAt: sent.length + 1 } }) as {
        ok: boolean;
      };
    },
    'cloudLink:updateAlbumViewSettings': ({ token: _, ...settings }) => ({ ok: true, data: settings }),
    'cloudLink:updateAlbumMedia': () => ({ ok: true, data: { updatedAt: 2 } }),
    'cloudLink:updateAlbumRetouch': () => ({ ok: true, data: { updatedAt: 2 } }),
    'cloudLink:listBeautifyPresets': () => ({ ok: true, data: PRESETS }),
    'cloudLink:getAlbumBeautifyRecord': () => ({ ok: true, data: { presetId: boundPreset } }),
    'cloudLink:bindBeautifyPreset': ({ presetId }) => {
      // A refused preset leaves the earlier binding in place, which the retouching test relies on.
      if (bindAnswer.ok) boundPreset = presetId;
      return bindAnswer;
    },
  });
  vi.stubGlobal('api', createLocalApi(registry));
  startApplication();
  // The list belongs to the imported module, so it is emptied in place and not replaced.
  toasts.length = 0;
});
afterEach(() => vi.useRealTimers());

/** Each test has an album of its own, since stamps are remembered. */
let lastId = 0;
/**
 * Loads an album that no earlier test has used; afterwards `lastId` is the id of the album on the
 * page.
 */
async function opened() {
  const workbench = useAlbumWorkbenchStore();
  await workbench.load(++lastId);
  return workbench;
}

test('what is typed during a slow save follows it, under its new stamp', async () => {
  const workbench = await opened();
  let finish = () => {};
  // `finish` gets its real function when the handler asks for this answer, so the save has to be
  // under way before it is called.
  answers.push(() => new Promise<void>((resolve) => (finish = resolve)));
  workbench.patchDraft({ description: 'a' });
  await vi.advanceTimersByTimeAsync(800);
  workbench.patchDraft({ description: 'ab' });
  await vi.advanceTimersByTimeAsync(5000);
  // The second save's timer ran out long ago, yet it waits in the queue behind the first, so one
  // request is out and the label still speaks of unsaved changes.
  expect([sent.length, workbench.saveLabel]).toEqual([1, '有未保存的修改']);
  finish();
  // No time passes here; this just lets the waiting promises run, which is enough as the second
  // save is already queued.
  await vi.advanceTimersByTimeAsync(0);
  expect(sent).toMatchObject([
    { description: 'a', expectedUpdatedAt: 1, activityStartTime: ALBUM.activityStartTime },
    { description: 'ab', expectedUpdatedAt: 2 },
  ]);
  expect([workbench.draft.description, workbench.isDirty]).toEqual(['ab', false]);
});

// At the moment of taking back, the draft equals the baseline again, so a plain comparison would
// find nothing to send although "a" is about to reach the album. When the page stays, the timer
// sends the empty text; when it is left, `leave` queues it.
test.each([false, true])(
  'a change that is taken back during its save is taken back in the album, too; page left: %s',
  async (isLeft) => {
    const workbench = await opened();
    let finish = () => {};
    answers.push(() => new Promise<void>((resolve) => (finish = resolve)));
    workbench.patchDraft({ description: 'a' });
    await vi.advanceTimersByTimeAsync(800);
    workbench.patchDraft({ description: '' });
    if (isLeft) workbench.leave();
    finish();
    await vi.advanceTimersByTimeAsync(800);
    expect(sent.map(({ description }) => description)).toEqual(['a', '']);
    expect(workbench.saveStatus).toBe(isLeft ? 'clean' : 'saved');
  },
);

test('a change that is taken back sends nothing; one that can’t be right is refused here', async () => {
  const workbench = await opened();
  workbench.patchDraft({ albumName: '' });
  workbench.patchDraft({ albumName: '婚礼' });
  expect(workbench.saveStatus).toBe('clean');
  // The end now lies before the start in 2026, so the check ahead of the request fails and the
  // bridge is never asked.
  workbench.patchDraft({ activityEndTime: '2020-01-01T00:00' });
  await vi.advanceTimersByTimeAsync(800);
  expect([sent.length, workbench.saveLabel]).toEqual([0, '结束日期不能早于开始日期']);
});

test('view settings that could not be read are kept when one of them changes', async () => {
  // Keeps the default reader, as the next line replaces it with one that fails; this local name
  // hides the map above.
  const stored = viewSettings;
  viewSettings = () => ({ ok: false });
  const workbench = await opened();
  // By the time of the save the settings can be read, and their count of 5000 must win over the
  // default 0 that stood on the page.
  viewSettings = (albumId) => ({ ok: true, data: { ...stored(albumId).data!, manualViewCount: 5000 } });
  workbench.patchBrowseDraft({ displayEnabled: false });
  await workbench.flushSave();
  expect(workbench.browseDraft).toMatchObject({ displayEnabled: false, manualViewCount: 5000 });
  expect(workbench.isDirty).toBe(false);
});

test('who leaves hears of what was refused, and finds it again in that album alone', async () => {
  const workbench = await opened();
  const left = workbench.albumId!;
  answers.push(() => ({ ok: false, message: '没有权限' }));
  workbench.patchDraft({ description: 'a' });
  workbench.leave();
  // Loading waits for the queued save, so the refusal has been told by the time the other album is
  // shown.
  await workbench.load(++lastId);
  expect(toasts.map(({ text }) => text)).toEqual(['「婚礼」的修改未保存：没有权限']);
  expect([workbench.saveStatus, workbench.draft.description]).toEqual(['clean', '']);
  await workbench.load(left);
  expect([workbench.saveStatus, workbench.draft.description]).toEqual(['dirty', 'a']);
  // The kept change was put back as an unsaved one, which started the save delay again without any
  // typing.
  await vi.advanceTimersByTimeAsync(800);
  expect([workbench.saveStatus, sent.at(-1)?.description]).toEqual(['saved', 'a']);
  await workbench.load(left);
  expect(workbench.saveStatus).toBe('clean');
});

test('a member’s change, which the owner’s album refuses, is gone on the next visit', async () => {
  // The album's owner is user 1, so for user 2 the change is not put aside, and the refusal ends
  // it.
  useAuthStore().applySession({ token: 't', user: { id: 2 } });
  const workbench = await opened();
  answers.push(() => ({ ok: false, message: '只有相册主人可以进行此操作' }));
  workbench.patchDraft({ description: 'a' });
  workbench.leave();
  await workbench.load(lastId);
  expect([workbench.saveStatus, workbench.draft.description]).toEqual(['clean', '']);
});

test('what could not be saved before the application ended stands on the page again, beside what has come', async () => {
  const before = await opened();
  const left = before.albumId!;
  // The refused detail save also holds back the view settings, so both changes are still unsaved
  // when the application ends.
  answers.push(() => ({ ok: false, message: '网络中断' }));
  before.patchDraft({ description: 'a' });
  before.patchBrowseDraft({ displayEnabled: false });
  await vi.advanceTimersByTimeAsync(800);
  expect(before.saveStatus).toBe('error');

  startApplication();
  // The count changed elsewhere in the meantime. Just the changed field was kept, so the new 5
  // shows beside the user's `displayEnabled`.
  viewSettings = (albumId) => ({ ok: true, data: { ...browse, albumId, manualViewCount: 5 } });
  const workbench = useAlbumWorkbenchStore();
  await workbench.load(left);
  expect(workbench.draft.description).toBe('a');
  expect(workbench.browseDraft).toMatchObject({ displayEnabled: false, manualViewCount: 5 });
  await vi.advanceTimersByTimeAsync(800);
  expect([workbench.saveStatus, sent.at(-1)?.description]).toEqual(['saved', 'a']);

  // A third start shows that the successful save has removed the kept entry from storage, too.
  startApplication();
  await useAlbumWorkbenchStore().load(left);
  expect(useAlbumWorkbenchStore().saveStatus).toBe('clean');
});

test('what could not be saved at first does not come back over what was saved after it', async () => {
  const workbench = await opened();
  const left = workbench.albumId!;
  let refuse = () => {};
  answers.push(() => new Promise((resolve) => (refuse = () => resolve({ ok: false, message: '网络中断' }))));
  workbench.patchDraft({ description: 'a' });
  await vi.advanceTimersByTimeAsync(800);
  workbench.patchDraft({ description: 'ab' });
  // Queues "ab" behind the request for "a", which is still open. When "a" is then refused, "ab"
  // still goes out, and its success clears the kept entry.
  workbench.leave();
  refuse();
  await workbench.load(left);
  expect(sent.map(({ description }) => description)).toEqual(['a', 'ab']);
  // The handler returns the same album whatever was saved, so an empty description means that no
  // kept change was laid over it.
  expect([workbench.saveStatus, workbench.draft.description]).toEqual(['clean', '']);
});

test('an upload that ends after its panel was left is shown, on its own album alone', async () => {
  const workbench = await opened();
  const { changeAlbumMedia } = useCloudLinkStore();
  const write = (albumId: number, openScreenImage: string) =>
    changeAlbumMedia({ albumId, albumName: '' }, {}, { openScreenImage });
  await write(lastId, 'new.jpg');
  // This change belongs to another album and must not replace the picture that the first one
  // brought.
  await write(lastId + 1, 'other.jpg');
  expect(workbench.mediaSlots).toMatchObject({ openScreenImage: 'new.jpg', updatedAt: 2 });
});

test('the project learns what the album is like now', async () => {
  const workspace = useWorkspaceStore();
  // The project takes the next id, the one that `opened` is about to load.
  const project = { kind: 'cloud', cloudAlbumId: lastId + 1, name: '旧名', enableManualRetouch: false };
  workspace.projects = [project as ProjectRecord];
  await opened();
  expect(workspace.projects[0]).toMatchObject({
    name: '婚礼',
    invitationCode: 'AB12',
    enableManualRetouch: true,
  });
});

test('AI retouching comes with the album’s preset, or the first; a refused preset leaves the mode', async () => {
  const workbench = await opened();
  expect(await workbench.applyRetouchMode('ai')).toMatchObject({ ok: true });
  // The album's record names preset 0, which counts as none, so the first of the list, 7, is
  // selected and bound.
  expect([boundPreset, workbench.selectedPresetId]).toEqual([7, 7]);
  workbench.selectedPresetId = 8;
  bindAnswer = { ok: false, message: '该预设已下架' };
  expect(await workbench.applyRetouchMode('ai')).toMatchObject(bindAnswer);
  // The mode was stored before the binding was refused, hence the new stamp 2 beside the old
  // preset 7.
  expect([boundPreset, workbench.retouchMode, workbench.detail!.updatedAt]).toEqual([7, 'ai', 2]);
  boundPreset = 8;
  await workbench.loadPresets();
  expect(workbench.selectedPresetId).toBe(8);
});

test('times are shown to the minute, and texts that are none as far as they go', () => {
  // Built from local parts and turned into UTC and back, so the expected text holds in whatever
  // time zone the test runs.
  expect(toDatetimeLocalValue(new Date(2026, 6, 20, 9, 5, 30).toISOString())).toBe('2026-07-20T09:05');
  expect(toDatetimeLocalValue(' soon after the party begins ')).toBe('soon after the p');
});
