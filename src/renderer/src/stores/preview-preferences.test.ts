import { createPinia, setActivePinia } from 'pinia';
import { beforeEach, expect, test, vi } from 'vitest';
import type { PreviewMemoryHealth } from '#shared/preview-memory-pressure';
import { PREVIEW_PREFERENCES_STORAGE_KEY } from '#shared/preview-quality';
import { usePreviewPreferencesStore } from './preview-preferences';

const GIB = 1024 ** 3;
const saved = new Map<string, string>();
const savedChoices = () => JSON.parse(saved.get(PREVIEW_PREFERENCES_STORAGE_KEY) ?? 'null') as unknown;

const healthy: PreviewMemoryHealth = {
  totalMemoryBytes: 16 * GIB,
  freeMemoryBytes: 4 * GIB,
  process: { rss: GIB, heapUsed: 0, external: 0, arrayBuffers: 0 },
  previewCacheBytes: 0,
  cacheBudgetBytes: GIB / 2,
  pressure: false,
  reasons: [],
};
const underPressure: PreviewMemoryHealth = { ...healthy, pressure: true, reasons: ['low-free-memory'] };

const getPreviewMemoryHealth = vi.fn(async () => healthy);
const releaseHighResPreviewCaches = vi.fn(async () => undefined);
const getHardwareProfile = vi.fn(async () => ({
  platform: 'darwin',
  arch: 'arm64',
  totalMemoryBytes: 16 * GIB,
  freeMemoryBytes: GIB,
  logicalCores: 8,
  cpuModel: 'Apple M3',
  gpuTier: 'unknown',
}));

beforeEach(() => {
  vi.clearAllMocks();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  saved.clear();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => saved.get(key) ?? null,
    setItem: (key: string, value: string) => void saved.set(key, value),
  });
  vi.stubGlobal('api', {
    app: { getHardwareProfile, getPreviewMemoryHealth },
    editor: { releaseHighResPreviewCaches },
  });
  setActivePinia(createPinia());
});

test('memory pressure lowers the preview for this run, never the stored choice', async () => {
  const store = usePreviewPreferencesStore();
  expect(store.effectiveCap).toBe(1920);
  getPreviewMemoryHealth.mockResolvedValueOnce(underPressure);
  await store.loadHardware();
  expect([store.recommendedCap, store.runtimeDowngradeCap, store.runtimeDowngradeReason]).toEqual([
    2560,
    1920,
    'memory',
  ]);
  expect(releaseHighResPreviewCaches).toHaveBeenCalledOnce();
  expect([store.qualityMode, saved.size]).toEqual(['auto', 0]);

  // Ten good evaluations in a row bring it back, the first four settles being too few to count.
  for (let n = 0; n < 13; n++) store.noteSettleDuration(80, 'basic');
  expect(store.runtimeDowngradeCap).toBe(1920);
  store.noteSettleDuration(80, 'basic');
  expect([store.runtimeDowngradeCap, store.runtimeDowngradeReason]).toEqual([null, null]);
});

test('of many checks at once, one runs and one follows', async () => {
  const store = usePreviewPreferencesStore();
  let answer = (_health: PreviewMemoryHealth) => {};
  getPreviewMemoryHealth.mockImplementationOnce(() => new Promise((resolve) => (answer = resolve)));
  const first = store.checkMemoryPressure();
  expect(await Promise.all([store.checkMemoryPressure(), store.checkMemoryPressure()])).toEqual([
    false,
    false,
  ]);
  expect(getPreviewMemoryHealth).toHaveBeenCalledTimes(1);
  answer(underPressure);
  expect(await first).toBe(true);
  await vi.waitFor(() => expect(store.memoryCheckInFlight).toBe(false));
  expect(getPreviewMemoryHealth).toHaveBeenCalledTimes(2);
});

test('a machine that does not answer changes nothing', async () => {
  const store = usePreviewPreferencesStore();
  getHardwareProfile.mockRejectedValueOnce(new Error('gone'));
  await store.loadHardware();
  getPreviewMemoryHealth.mockRejectedValueOnce(new Error('gone'));
  expect(await store.checkMemoryPressure()).toBe(false);
  expect([store.effectiveCap, store.runtimeDowngradeCap, store.memoryCheckInFlight]).toEqual([
    1920,
    null,
    false,
  ]);
});

test('the largest frame is locked after two failures, until the user chooses again', () => {
  const store = usePreviewPreferencesStore();
  store.noteUltraRefineOutcome('failure', 4000);
  expect(store.runtimeDowngradeCap).toBeNull();
  store.noteUltraRefineOutcome('failure', 4000);
  store.noteSettleDuration(80, 'basic');
  expect([store.runtimeDowngradeCap, store.runtimeDowngradeReason]).toEqual([2560, 'refine-failure']);
  store.noteMemoryPressure();
  store.noteUltraRefineOutcome('failure', 4000);
  expect([store.runtimeDowngradeCap, store.runtimeDowngradeReason]).toEqual([1600, 'refine-failure']);
  store.setQualityMode('ultra');
  expect([store.runtimeDowngradeCap, store.basicSettleMs]).toEqual([null, []]);
  expect(savedChoices()).toEqual({ schemaVersion: 1, qualityMode: 'ultra', galleryThumbMode: 'auto' });
});

test('slow renders lower the preview; impossible times count for nothing', () => {
  const store = usePreviewPreferencesStore();
  for (const ms of [NaN, -1, Infinity]) store.noteDragInputToPaint(ms);
  expect(store.dragInputToPaintMs).toEqual([]);
  for (let n = 0; n < 25; n++) store.noteSettleDuration(500 + n, 'basic');
  expect([store.basicSettleMs.length, store.basicSettleMs[0]]).toEqual([20, 505]);
  expect([store.runtimeDowngradeCap, store.runtimeDowngradeReason]).toEqual([1600, 'runtime-p95']);
});

test('choices survive a restart, and unknown ones read as automatic', () => {
  usePreviewPreferencesStore().setQualityMode('high');
  usePreviewPreferencesStore().setGalleryThumbMode('standard');
  setActivePinia(createPinia());
  const restarted = usePreviewPreferencesStore();
  expect([restarted.qualityMode, restarted.galleryThumbLongEdge]).toEqual(['high', 480]);
  restarted.setQualityMode('enormous' as never);
  expect(savedChoices()).toMatchObject({ qualityMode: 'auto', galleryThumbMode: 'standard' });
});
