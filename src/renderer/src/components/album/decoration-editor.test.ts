/*
 * Tests how the decoration editor saves: after a delay, one request at a time, and with nothing
 * lost when the user moves on. A local bridge notes every request in one shared list, and fake
 * timers decide when a delay is over. Before each test the editor is loaded, the first sticker
 * selected and the list emptied, so that it holds just what the test itself caused.
 */
import { createPinia, setActivePinia } from 'pinia';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { effectScope, type EffectScope } from 'vue';
import type { AlbumDecorationItem, DecorationUpdatePayload } from '#shared/album-decoration-types';
import { createLocalApi } from '#shared/bridge/connection';
import { createBridgeRegistry } from '#shared/bridge/registry';
import { toasts } from '../../lib/toast';
import { useAuthStore } from '../../stores/auth';
import { useDecorationEditor, type DecorationEditor } from './decoration-editor';

vi.stubGlobal('localStorage', { getItem: () => null, setItem() {}, removeItem() {} });

/**
 * The two stickers get the levels 8 and 7, so a new one on top is expected at 9.
 */
const free = (id: number): AlbumDecorationItem => ({
  id,
  albumId: 1,
  libraryId: 1,
  imageUrl: '',
  imageKey: '',
  posX: 0.5,
  posY: 0.5,
  widthRatio: 0.2,
  heightRatio: 0,
  rotation: 30,
  opacity: 1,
  zIndex: 9 - id,
  geometry: null,
});

/** What the service was asked for, in order. */
let asked: (string | DecorationUpdatePayload)[];
/**
 * What the service says to an update; a test may replace it to delay or refuse a save.
 */
let answer: () => Promise<{ ok: boolean; message?: string }>;
let scope: EffectScope;
let editor: DecorationEditor;

beforeEach(async () => {
  vi.useFakeTimers();
  asked = [];
  answer = async () => ({ ok: true });
  toasts.length = 0;
  const registry = createBridgeRegistry();
  registry.serve({
    'cloudLink:setToken': () => {},
    'cloudLink:listAlbumDecorations': () => {
      asked.push('list');
      return { ok: true, data: [free(1), free(2)] };
    },
    'cloudLink:listDecorationLibrary': () => ({ ok: true, data: [{ id: 1, name: '爱心', imageUrl: '' }] }),
    'cloudLink:addDecorationToAlbum': ({ token: _, ...added }) => {
      asked.push(`add at ${added.zIndex}`);
      return { ok: true, data: { ...free(2), ...added } };
    },
    'cloudLink:updateAlbumDecoration': ({ token: _, ...update }) => {
      // The token is split off first, so that the entry holds the update alone.
      asked.push(update);
      return answer();
    },
  });
  vi.stubGlobal('api', createLocalApi(registry));
  setActivePinia(createPinia());
  useAuthStore().applySession({ token: 't', user: null });
  scope = effectScope();
  editor = scope.run(() => useDecorationEditor(1))!;
  await editor.reload();
  editor.select(1);
  // Forgets the request that the loading above has made.
  asked = [];
});
afterEach(() => {
  scope.stop();
  vi.useRealTimers();
});

// Each row names what happens next, does it, and lists the requests expected besides the waiting
// save.
test.each<[string, () => unknown, unknown[]]>([
  ['another one is edited', () => (editor.select(2), editor.onOpacityInput(0.5)), []],
  ['other photos are shown', () => editor.showVariant('portrait'), []],
  ['the panel goes', () => scope.stop(), []],
  ['the lists are loaded again', () => editor.reload(), ['list']],
  ['a sticker is added', () => editor.addFromLibrary(editor.library[0]), ['add at 9', 'list']],
])('a change that waits is sent before %s', async (_, next, after) => {
  editor.move(1, 0.1, 0.2);
  editor.scheduleSave(1);
  void next();
  // No time passes, only pending promises run. A save seen now was therefore sent by the next
  // action and not by its own delay.
  await vi.advanceTimersByTimeAsync(0);
  const update = { decorationId: 1, posX: 0.1, posY: 0.2, variantKey: 'landscape' };
  expect(asked).toEqual(expect.arrayContaining([expect.objectContaining(update), ...after]));
  // The check above ignores order. A list read before the save was sent could bring the old place
  // back, so it must come last.
  if (after.includes('list')) expect(asked.at(-1)).toBe('list');
});

test('saves go out one by one, and who has left hears of a refused one', async () => {
  let finish = () => {};
  // The answer stays open until the test calls finish, which keeps the first save under way.
  answer = () => new Promise((resolve) => (finish = () => resolve({ ok: false, message: '没有权限' })));
  editor.onOpacityInput(0.5);
  await vi.advanceTimersByTimeAsync(280);
  editor.onOpacityInput(0.4);
  await vi.advanceTimersByTimeAsync(280);
  // Both delays are over, yet the second save waits for the first to be answered.
  expect([asked.length, editor.saving]).toEqual([1, true]);
  scope.stop();
  // Refuses the first save after the editor has gone. The second then goes out and stays
  // unanswered, hence a single toast.
  finish();
  await vi.advanceTimersByTimeAsync(0);
  expect(asked).toMatchObject([{ opacity: 0.5 }, { opacity: 0.4 }]);
  expect(toasts.map(({ text }) => text)).toEqual(['动态装饰水印的修改未保存：没有权限']);
});

test('a kind of photo gets a place of its own when the sticker is moved there, and only then', async () => {
  editor.showVariant('portrait');
  // The angle belongs to the sticker as a whole: it is sent under landscape, with -60 as 300, and
  // creates no portrait place.
  editor.onRotationInput(-60);
  await vi.advanceTimersByTimeAsync(280);
  expect(editor.selected!.variants).toBeUndefined();
  // The width does create one. 0.01 is raised to 0.05, while the sticker's own 0.2 stays as it
  // was.
  editor.onWidthInput(0.01);
  await vi.advanceTimersByTimeAsync(280);
  expect(editor.selected).toMatchObject({ widthRatio: 0.2, variants: { portrait: { widthRatio: 0.05 } } });
  editor.clearActiveVariant();
  // Clearing is sent at once, without the delay of 280 ms.
  await vi.advanceTimersByTimeAsync(0);
  expect(editor.selected).not.toHaveProperty('variants');
  expect(asked).toMatchObject([
    { rotation: 300, variantKey: 'landscape', widthRatio: 0.2 },
    { variantKey: 'portrait', widthRatio: 0.05 },
    { variantKey: 'portrait', clearVariant: true },
  ]);
});
