import { defineStore } from 'pinia';
import { computed, ref, shallowRef } from 'vue';
import type { HardwareProfile } from '#shared/hardware-gpu';
import type { PreviewMemoryHealth } from '#shared/preview-memory-pressure';
import { percentileMs } from '#shared/preview-perf-metrics';
import {
  capForQualityMode,
  effectivePreviewCap,
  getPreviewFeatureFlags,
  initialRecommendedCap,
  loadPreviewPreferencesFromStorage,
  nextRuntimePreviewCap,
  nextUltraRefineFailureState,
  parsePreviewPreferences,
  PREVIEW_PREFERENCES_STORAGE_KEY,
  previewQualityModeLabel,
  resolveGalleryThumbLongEdge,
  resolvePreviewEdges,
  runtimePreviewBudgets,
  serializePreviewPreferences,
  stepPreviewCapDown,
  type GalleryThumbMode,
  type PreviewDowngradeReason,
  type PreviewPreferences,
  type PreviewQualityMode,
  type PreviewRuntimeProfile,
  type PreviewSettleKind,
} from '#shared/preview-quality';
import { applyPhotoSwitchRendererCachePolicy } from '#shared/recent-preview-frame';

const KEPT_SETTLE_TIMES = 20;
const KEPT_DRAG_TIMES = 30;
/** Until the machine is known. */
const UNKNOWN_MACHINE_CAP = 1920;

/**
 * How large previews and thumbnails are: the user's two choices, which are stored, and what the machine allows
 * at the moment, which never is.
 */
export const usePreviewPreferencesStore = defineStore('previewPreferences', () => {
  const stored = loadPreviewPreferencesFromStorage(globalThis.localStorage);
  const schemaVersion = ref(stored.schemaVersion);
  const qualityMode = ref(stored.qualityMode);
  const galleryThumbMode = ref(stored.galleryThumbMode);

  const hardware = shallowRef<HardwareProfile | null>(null);
  const runtimeDowngradeCap = ref<number | null>(null);
  const runtimeDowngradeReason = ref<PreviewDowngradeReason | null>(null);
  const ultraRefineFailStreak = ref(0);
  const runtimeHealthyStreak = ref(0);
  /** The newest times in ms, oldest first. */
  const basicSettleMs = shallowRef<number[]>([]);
  const fullSettleMs = shallowRef<number[]>([]);
  const dragInputToPaintMs = shallowRef<number[]>([]);
  const memoryCheckInFlight = ref(false);
  const memoryCheckQueued = ref(false);

  const recommendedCap = computed(() =>
    hardware.value ? initialRecommendedCap(hardware.value) : UNKNOWN_MACHINE_CAP,
  );
  /** What the chosen mode allows. */
  const modeCap = computed(() =>
    effectivePreviewCap(capForQualityMode(qualityMode.value, recommendedCap.value)),
  );
  const effectiveCap = computed(() => Math.min(modeCap.value, runtimeDowngradeCap.value ?? Infinity));
  const qualityModeLabel = computed(() => previewQualityModeLabel(qualityMode.value, recommendedCap.value));
  const galleryThumbLongEdge = computed(() =>
    resolveGalleryThumbLongEdge({
      mode: galleryThumbMode.value,
      devicePixelRatio: globalThis.devicePixelRatio || 1,
      totalMemoryBytes: hardware.value?.totalMemoryBytes,
      freeMemoryBytes: hardware.value?.freeMemoryBytes,
    }),
  );

  async function loadHardware() {
    try {
      hardware.value = await api.app.getHardwareProfile();
      applyPhotoSwitchRendererCachePolicy(hardware.value.totalMemoryBytes);
    } catch (error) {
      console.warn('[preview-preferences] hardware profile unavailable', error);
      return;
    }
    await checkMemoryPressure();
  }

  /** Whether this check found pressure. One runs at a time, and however many are asked for, one follows. */
  async function checkMemoryPressure(): Promise<boolean> {
    if (!api.app.getPreviewMemoryHealth) return false;
    if (memoryCheckInFlight.value) {
      memoryCheckQueued.value = true;
      return runtimeDowngradeCap.value !== null;
    }
    memoryCheckInFlight.value = true;
    try {
      const health = await api.app.getPreviewMemoryHealth();
      const { totalMemoryBytes, freeMemoryBytes } = health;
      if (hardware.value) hardware.value = { ...hardware.value, totalMemoryBytes, freeMemoryBytes };
      if (!health.pressure) return false;
      logMemoryPressure(health);
      noteMemoryPressure();
      await api.editor.releaseHighResPreviewCaches?.();
      return true;
    } catch (error) {
      console.warn('[preview-preferences] memory health unavailable', error);
      return false;
    } finally {
      memoryCheckInFlight.value = false;
      if (memoryCheckQueued.value) {
        memoryCheckQueued.value = false;
        void checkMemoryPressure();
      }
    }
  }

  function noteMemoryPressure() {
    lowerCap(stepPreviewCapDown(effectiveCap.value), 'memory');
  }

  function lowerCap(cap: number, reason: PreviewDowngradeReason) {
    runtimeDowngradeCap.value = cap;
    runtimeDowngradeReason.value = reason;
    runtimeHealthyStreak.value = 0;
  }

  function noteSettleDuration(ms: number, kind: PreviewSettleKind) {
    const times = kind === 'basic' ? basicSettleMs : fullSettleMs;
    if (!isDuration(ms)) return;
    times.value = [...times.value, ms].slice(-KEPT_SETTLE_TIMES);
    applyRuntimeProfile(runtimeProfileFromSamples());
  }

  function noteDragInputToPaint(ms: number) {
    if (!isDuration(ms)) return;
    dragInputToPaintMs.value = [...dragInputToPaintMs.value, ms].slice(-KEPT_DRAG_TIMES);
    applyRuntimeProfile(runtimeProfileFromSamples());
  }

  function runtimeProfileFromSamples(): PreviewRuntimeProfile {
    return {
      sampleCount: basicSettleMs.value.length + fullSettleMs.value.length,
      settleBasicP95Ms: p95(basicSettleMs.value),
      settleFullP95Ms: p95(fullSettleMs.value),
      dragInputToPaintP95Ms: p95(dragInputToPaintMs.value),
      previewPeakRssBytes: null,
      // Memory pressure lowers the cap by itself, once for each answer.
      lastMemoryPressureAt: null,
    };
  }

  function applyRuntimeProfile(profile: PreviewRuntimeProfile) {
    if (runtimeDowngradeReason.value === 'refine-failure') return;
    const ceiling = modeCap.value;
    const next = nextRuntimePreviewCap(
      { cap: effectiveCap.value, ceiling, consecutiveHealthy: runtimeHealthyStreak.value },
      profile,
      getPreviewFeatureFlags(),
      runtimePreviewBudgets(hardware.value),
    );
    runtimeHealthyStreak.value = next.consecutiveHealthy;
    if (next.cap < ceiling) {
      runtimeDowngradeCap.value = next.cap;
      runtimeDowngradeReason.value ??= 'runtime-p95';
    } else {
      runtimeDowngradeCap.value = null;
      runtimeDowngradeReason.value = null;
    }
  }

  function noteUltraRefineOutcome(event: 'success' | 'failure', requestedEdge: number) {
    const next = nextUltraRefineFailureState(ultraRefineFailStreak.value, event, requestedEdge);
    ultraRefineFailStreak.value = next.consecutiveFailures;
    // A cap that memory has lowered further stays where it is.
    if (next.lockCap !== null) {
      lowerCap(Math.min(next.lockCap, runtimeDowngradeCap.value ?? Infinity), 'refine-failure');
    }
  }

  /** For a stage whose longer side has so many device pixels. */
  function previewEdges(physicalStageEdge: number, zoomFactor = 1, sourceLongEdge?: number) {
    return resolvePreviewEdges({
      mode: qualityMode.value,
      recommended: recommendedCap.value,
      physicalStageEdge,
      zoomFactor,
      sourceLongEdge,
      runtimeCap: runtimeDowngradeCap.value,
    });
  }

  /** Also of the mode in force: that is how a user undoes a temporary lowering. */
  function setQualityMode(mode: PreviewQualityMode) {
    runtimeDowngradeCap.value = null;
    runtimeDowngradeReason.value = null;
    ultraRefineFailStreak.value = 0;
    runtimeHealthyStreak.value = 0;
    basicSettleMs.value = [];
    fullSettleMs.value = [];
    dragInputToPaintMs.value = [];
    choose({ qualityMode: mode });
  }

  function setGalleryThumbMode(mode: GalleryThumbMode) {
    choose({ galleryThumbMode: mode });
  }

  function choose(change: Partial<PreviewPreferences>) {
    const chosen = parsePreviewPreferences({
      schemaVersion: schemaVersion.value,
      qualityMode: qualityMode.value,
      galleryThumbMode: galleryThumbMode.value,
      ...change,
    });
    qualityMode.value = chosen.qualityMode;
    galleryThumbMode.value = chosen.galleryThumbMode;
    try {
      localStorage.setItem(PREVIEW_PREFERENCES_STORAGE_KEY, serializePreviewPreferences(chosen));
    } catch (error) {
      console.error('[preview-preferences] persist failed:', error);
    }
  }

  return {
    schemaVersion,
    qualityMode,
    galleryThumbMode,
    hardware,
    runtimeDowngradeCap,
    runtimeDowngradeReason,
    ultraRefineFailStreak,
    runtimeHealthyStreak,
    basicSettleMs,
    fullSettleMs,
    dragInputToPaintMs,
    memoryCheckInFlight,
    memoryCheckQueued,
    recommendedCap,
    modeCap,
    effectiveCap,
    qualityModeLabel,
    galleryThumbLongEdge,
    loadHardware,
    checkMemoryPressure,
    noteMemoryPressure,
    noteSettleDuration,
    noteDragInputToPaint,
    runtimeProfileFromSamples,
    applyRuntimeProfile,
    noteUltraRefineOutcome,
    previewEdges,
    setQualityMode,
    setGalleryThumbMode,
  };
});

const isDuration = (ms: number) => Number.isFinite(ms) && ms >= 0;
const p95 = (durations: readonly number[]) => (durations.length ? percentileMs(durations, 95) : null);

function logMemoryPressure(health: PreviewMemoryHealth) {
  const { reasons, freeMemoryBytes, previewCacheBytes, cacheBudgetBytes } = health;
  const { rss, external, arrayBuffers } = health.process;
  const figures = {
    reasons,
    freeMemoryBytes,
    previewCacheBytes,
    cacheBudgetBytes,
    rss,
    external,
    arrayBuffers,
  };
  console.warn(`[preview] memory pressure ${JSON.stringify(figures)}`);
}
