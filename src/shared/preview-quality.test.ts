import { describe, expect, test } from 'vitest';
import { GIB } from './byte-units';
import {
  classifyRuntimePreviewHealth,
  DEFAULT_PREVIEW_FEATURE_FLAGS,
  initialRecommendedCap,
  loadPreviewPreferencesFromStorage,
  nextRuntimePreviewCap,
  nextUltraRefineFailureState,
  resolveGalleryThumbLongEdge,
  resolvePreviewEdges,
  serializePreviewPreferences,
  stepPreviewCapDown,
  stepPreviewCapUp,
  WIN_RUNTIME_PREVIEW_BUDGETS,
  zoomDisplayFactor,
  type PreviewEdgesInput,
  type PreviewRuntimeProfile,
} from './preview-quality';

const ultra = { ...DEFAULT_PREVIEW_FEATURE_FLAGS, previewUltra4000: true };

test.each([
  [8, 8, 'darwin', 'unknown', 1600],
  [16, 4, 'darwin', 'unknown', 1600],
  [8.5, 8, 'win32', 'integrated', 1600],
  [12, 8, 'linux', 'unknown', 1920],
  [15.5, 8, 'darwin', 'discrete', 1920],
  [16, 8, 'darwin', 'unknown', 2560],
  [16, 8, 'win32', 'unknown', 1920],
  [16, 8, 'win32', 'discrete', 2560],
  [32, 10, 'darwin', 'discrete', 2560],
] as const)('%f GiB, %d cores, %s, graphics %s: %d', (gib, logicalCores, platform, gpuTier, cap) => {
  const hardware = { totalMemoryBytes: gib * GIB, logicalCores, platform, gpuTier };
  expect(initialRecommendedCap(hardware)).toBe(cap);
  expect(initialRecommendedCap(hardware, ultra)).toBe(gib === 32 ? 4000 : cap);
});

describe('the edges of a preview', () => {
  const plan = (input: Partial<PreviewEdgesInput>) => {
    const { drag, settle, refine } = resolvePreviewEdges({
      mode: 'high',
      recommended: 2560,
      physicalStageEdge: 1400,
      sourceLongEdge: 6000,
      ...input,
    });
    return [drag, settle, refine];
  };

  test.each<[string, Partial<PreviewEdgesInput>, (number | null)[]]>([
    ['fit to the stage', {}, [640, 1400, null]],
    ['zoomed in', { zoomFactor: 2 }, [640, 1920, 2560]],
    ['a small stage', { mode: 'auto', physicalStageEdge: 900 }, [640, 1024, null]],
    ['a small source', { sourceLongEdge: 1500, zoomFactor: 8 }, [640, 1920, null]],
    ['a low mode', { mode: 'standard', zoomFactor: 8 }, [640, 1920, null]],
    ['a lowered cap', { physicalStageEdge: 2800, runtimeCap: 1920 }, [640, 1920, null]],
    ['the largest mode', { mode: 'ultra', physicalStageEdge: 2800, flags: ultra }, [640, 1920, 4000]],
    ['the largest mode, off', { mode: 'ultra', physicalStageEdge: 2800 }, [640, 1920, 2560]],
  ])('%s', (_name, input, edges) => expect(plan(input)).toEqual(edges));

  test('only a chosen zoom above 100 % asks for more pixels', () => {
    const factors = [
      zoomDisplayFactor(400, 'fit'),
      zoomDisplayFactor(50, 'custom'),
      zoomDisplayFactor(200, 'custom'),
      zoomDisplayFactor(10_000, 'custom'),
      zoomDisplayFactor(NaN, 'custom'),
    ];
    expect(factors).toEqual([1, 1, 2, 8, 1]);
  });
});

describe('the cap while the application runs', () => {
  const profile = (values: Partial<PreviewRuntimeProfile>): PreviewRuntimeProfile => ({
    sampleCount: 8,
    settleBasicP95Ms: null,
    settleFullP95Ms: null,
    dragInputToPaintP95Ms: null,
    previewPeakRssBytes: null,
    lastMemoryPressureAt: null,
    ...values,
  });

  test.each<[Partial<PreviewRuntimeProfile>, string, string]>([
    [{ sampleCount: 4, settleBasicP95Ms: 900 }, 'hold', 'hold'],
    [{ sampleCount: 1, lastMemoryPressureAt: 0 }, 'downgrade', 'downgrade'],
    [{ settleBasicP95Ms: 400, settleFullP95Ms: 400 }, 'downgrade', 'hold'],
    [{ settleBasicP95Ms: 80, settleFullP95Ms: 1100 }, 'downgrade', 'hold'],
    [{ settleBasicP95Ms: 180, settleFullP95Ms: 650 }, 'hold', 'upgrade-ready'],
    [{ settleBasicP95Ms: 80 }, 'upgrade-ready', 'upgrade-ready'],
  ])('%j is "%s", on Windows "%s"', (values, health, onWindows) => {
    expect(classifyRuntimePreviewHealth(profile(values))).toBe(health);
    expect(classifyRuntimePreviewHealth(profile(values), WIN_RUNTIME_PREVIEW_BUDGETS)).toBe(onWindows);
  });

  test('rises after ten good evaluations in a row, and never above the mode’s', () => {
    let state = { cap: 1920, ceiling: 4000, consecutiveHealthy: 0 };
    const evaluate = (times: number, values: Partial<PreviewRuntimeProfile>) => {
      for (let n = 0; n < times; n++) state = nextRuntimePreviewCap(state, profile(values));
      return [state.cap, state.consecutiveHealthy];
    };
    expect(evaluate(9, { settleBasicP95Ms: 80 })).toEqual([1920, 9]);
    expect(evaluate(1, { settleBasicP95Ms: 80 })).toEqual([2560, 0]);
    expect(evaluate(11, { settleBasicP95Ms: 80 })).toEqual([2560, 11]);
    expect(evaluate(1, { settleBasicP95Ms: 800 })).toEqual([1920, 0]);
  });

  test('steps stay on the ladder', () => {
    expect([4000, 2560, 1600, 1800].map(stepPreviewCapDown)).toEqual([2560, 1920, 1600, 1600]);
    expect([1600, 2560, 4000, 1800].map((cap) => stepPreviewCapUp(cap, 2560))).toEqual([
      1920, 2560, 4000, 1600,
    ]);
  });

  test('two failures of the largest frame in a row lock it', () => {
    const after = (failures: number, event: 'success' | 'failure', edge: number) =>
      Object.values(nextUltraRefineFailureState(failures, event, edge));
    expect(after(0, 'failure', 4000)).toEqual([1, null]);
    expect(after(1, 'failure', 4000)).toEqual([2, 2560]);
    expect(after(1, 'failure', 2560)).toEqual([0, null]);
    expect(after(1, 'success', 4000)).toEqual([0, null]);
  });
});

test('thumbnails are sharp where screen and memory allow', () => {
  const auto = (devicePixelRatio: number, total?: number, freeMemoryBytes?: number) =>
    resolveGalleryThumbLongEdge({
      mode: 'auto',
      devicePixelRatio,
      totalMemoryBytes: total && total * GIB,
      freeMemoryBytes,
    });
  expect([auto(1, 32), auto(2, 16), auto(2, 7), auto(2, 16, GIB / 8), auto(2)]).toEqual([
    480, 640, 480, 480, 640,
  ]);
});

test.each([
  [null, 'auto', 'auto'],
  ['{not json', 'auto', 'auto'],
  ['{"schemaVersion":1,"qualityMode":"high","galleryThumbMode":"huge"}', 'high', 'auto'],
  ['{"schemaVersion":2,"qualityMode":"ultra"}', 'auto', 'auto'],
])('stored choices %s read as %s, %s', (stored, qualityMode, galleryThumbMode) => {
  const read = loadPreviewPreferencesFromStorage({ getItem: () => stored });
  expect(read).toEqual({ schemaVersion: 1, qualityMode, galleryThumbMode });
  expect(JSON.parse(serializePreviewPreferences({ ...read, runtimeDowngradeCap: 1600 } as never))).toEqual(
    read,
  );
});
