/*
 * Runs the whole wizard without a window, against a local bridge whose handlers answer for the
 * service. Each test sets up a fresh registry and store, signs in, and then presses Next as a user
 * would. The handlers note what was sent, so that the tests can check both the step reached and
 * the calls made.
 */
import { createPinia, setActivePinia } from 'pinia';
import { expect, onTestFinished, test, vi } from 'vitest';
import { effectScope } from 'vue';
import { createLocalApi } from '#shared/bridge/connection';
import { createBridgeRegistry } from '#shared/bridge/registry';
import type { CloudAlbumDetail } from '#shared/cloud-album-types';
import { useAuthStore } from '../../stores/auth';
import { useAlbumWizard } from './wizard';

vi.stubGlobal('localStorage', { getItem: () => null, setItem() {}, removeItem() {} });
vi.spyOn(console, 'info').mockReturnValue();

const ALBUM = {
  albumId: 1,
  albumName: '婚礼',
  activityStartTime: '2026-07-20T00:00:00+08:00',
  activityEndTime: '',
  openScreenImage: 'a.jpg',
  prefaceImage: '',
  prefaceVideo: '',
  shareCoverImage: '',
  enableManualRetouch: true,
} as CloudAlbumDetail;
/**
 * The official preset stands second, so choosing it proves that its type counts and not its place.
 */
const PRESETS = [
  { id: 7, styleName: '清透' },
  { id: 8, styleName: '胶片', type: '官方' },
];

test.each([
  ['the official preset is chosen', { ok: true, data: PRESETS }, [8]],
  ['without presets the mode alone is set', { ok: true, data: [] }, []],
  ['so it is when they could not be loaded', { ok: false, message: '稍后再试' }, []],
])('AI retouching in the wizard: %s', async (_, presets, bound) => {
  // Filled by the handlers below, to show which requests went out.
  const binds: number[] = [];
  const modes: string[] = [];
  const registry = createBridgeRegistry();
  registry.serve({
    'cloudLink:setToken': () => {},
    'cloudLink:findAlbum': () => ({ ok: true, data: ALBUM }),
    'cloudLink:listWatermarkImages': () => ({ ok: true, data: [] }),
    'cloudLink:listBeautifyPresets': () => presets,
    'cloudLink:updateAlbumRetouch': ({ mode }) => {
      modes.push(mode);
      return { ok: true, data: {} };
    },
    'cloudLink:bindBeautifyPreset': ({ presetId }) => {
      binds.push(presetId);
      return { ok: true };
    },
  });
  vi.stubGlobal('api', createLocalApi(registry));
  setActivePinia(createPinia());
  useAuthStore().applySession({ token: 't', user: null });
  // The wizard registers watchers and a disposal hook, which need a scope when no component is
  // there.
  const scope = effectScope();
  const wizard = scope.run(() => useAlbumWizard({ albumId: 1, close() {}, toast() {} }))!;
  // An edited album is read as soon as the wizard opens; Next does nothing until that is over.
  await vi.waitFor(() => expect(wizard.busy.value).toBe(false));
  // Three presses lead from step 1 to step 4. Each waits for canNext, since the media of step 2
  // load in the background.
  for (let step = 1; step < 4; step++) {
    await vi.waitFor(() => expect(wizard.canNext.value).toBe(true));
    await wizard.goNext();
  }
  wizard.chooseRetouch('ai');
  // Choosing AI marks the presets as loading at once, before any answer can arrive.
  expect(wizard.canNext.value).toBe(false);
  await vi.waitFor(() => expect(wizard.canNext.value).toBe(true));
  await wizard.goNext();
  // In all three cases the mode is sent once and step 5 is reached; a preset is bound only where
  // one was loaded.
  expect([wizard.step.value, modes, binds]).toEqual([5, ['ai'], bound]);
  scope.stop();
});

test('an album whose detail could not be read is read again, and never made anew', async () => {
  let isReadable = false;
  // A spy, so that the end of the test can show that it was never called.
  const createAlbum = vi.fn(() => ({ ok: false }));
  const registry = createBridgeRegistry();
  registry.serve({
    'cloudLink:setToken': () => {},
    'cloudLink:findAlbum': () =>
      isReadable ? { ok: true, data: ALBUM } : { ok: false, message: '稍后再试' },
    'cloudLink:listWatermarkImages': () => ({ ok: true, data: [] }),
    'cloudLink:createAlbum': createAlbum,
  });
  vi.stubGlobal('api', createLocalApi(registry));
  setActivePinia(createPinia());
  useAuthStore().applySession({ token: 't', user: null });
  const scope = effectScope();
  onTestFinished(() => scope.stop());
  const wizard = scope.run(() => useAlbumWizard({ albumId: 1, albumName: '婚礼', close() {}, toast() {} }))!;
  await vi.waitFor(() => expect(wizard.busy.value).toBe(false));
  // The first reading has failed on opening, so this press reads again, fails again and stays on
  // step 1.
  await wizard.goNext();
  expect([wizard.step.value, wizard.error.value, wizard.album.value]).toEqual([1, '稍后再试', null]);
  isReadable = true;
  await wizard.goNext();
  // The successful reading fills in the album but does not leave step 1, so that its details can
  // be seen first.
  expect([wizard.step.value, wizard.error.value, wizard.album.value?.albumId]).toEqual([1, '', 1]);
  await wizard.goNext();
  // With the album there, the next press moves on without creating one.
  expect([wizard.step.value, createAlbum.mock.calls]).toEqual([2, []]);
});
