import { computed, onMounted, onUnmounted, ref, shallowRef } from 'vue';
import {
  DEFAULT_CULLING_CONFIG,
  type CullingConfig,
  type CullingHealth,
  type CullingProgress,
  type CullingResult,
} from '#shared/culling-types';
import { errorMessage } from '#shared/error-message';
import { useCullingPreferenceStore } from '../../stores/culling-preference';
import { useLibraryStore } from '../../stores/library';

/** While a cancel is on its way, the panel tells a state of its own. */
type ShownProgress = Omit<CullingProgress, 'state'> & { state: CullingProgress['state'] | 'cancelling' };

/** One run at a time, for as long as the panel is there: it ends with it. */
export function useCullingRun() {
  const library = useLibraryStore();
  const preferences = useCullingPreferenceStore();
  const config = ref<CullingConfig>({ ...DEFAULT_CULLING_CONFIG });
  const health = shallowRef<CullingHealth | null>(null);
  const runId = ref<string | null>(null);
  const running = computed(() => runId.value !== null);
  /** As the photographer wants it: after a pause, the photos in hand still tell of their progress. */
  const paused = ref(false);
  const progress = shallowRef<ShownProgress | null>(null);
  const result = shallowRef<CullingResult | null>(null);
  const errorText = ref('');

  const subscriptions: (() => void)[] = [];

  onMounted(async () => {
    // Before anything is waited for: a run that is started at once asks for the eyes at once.
    subscriptions.push(
      api.culling.onProgress(showProgress),
      api.culling.onEyeBlinkRequest(async ({ jpegBase64, bodies }) => {
        const { findBodies, measureEyeBlinkFromJpegBase64 } = await import('../../lib/culling-eye-blink');
        return bodies ? findBodies(jpegBase64) : measureEyeBlinkFromJpegBase64(jpegBase64);
      }),
    );
    config.value = await api.culling.defaultConfig().catch(() => config.value);
    health.value = await api.culling.health().catch(() => null);
    if (health.value?.engineModeDefault) config.value.engineMode = health.value.engineModeDefault;
  });
  onUnmounted(() => {
    subscriptions.forEach((end) => end());
    if (runId.value) void api.culling.cancel(runId.value);
  });

  function showProgress(event: CullingProgress) {
    if (runId.value && event.runId !== runId.value) return;
    progress.value = event;
  }

  /** Answers how it ended, or nothing when it could not start. */
  async function startRun(): Promise<CullingResult | null> {
    errorText.value = '';
    result.value = null;
    paused.value = false;
    const photos = library.photos.map(({ id, path, name, mtimeMs }) => ({ id, path, name, mtimeMs }));
    if (photos.length === 0) {
      errorText.value = '当前项目没有可分析的照片';
      return null;
    }
    const id = `cull-${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 8)}`;
    runId.value = id;
    progress.value = {
      runId: id,
      state: 'running',
      done: 0,
      total: photos.length,
      phase: 'metrics',
      message: '准备中…',
    };
    const { technical, aesthetic, face, pickRatioDelta } = preferences.calibration;
    try {
      result.value = await api.culling.start({
        runId: id,
        photos,
        config: {
          ...config.value,
          calibration: { technical, aesthetic, face, pickRatioDelta },
          preferenceBoosts: { ...preferences.boosts },
        },
      });
      if (result.value.state === 'failed') errorText.value = result.value.error || '分析失败';
    } catch (error) {
      errorText.value = errorMessage(error);
    } finally {
      runId.value = null;
      paused.value = false;
    }
    return result.value;
  }

  return {
    config,
    health,
    running,
    isPaused: computed(() => paused.value || progress.value?.state === 'paused'),
    progress,
    result,
    errorText,
    startRun,
    pause() {
      if (!runId.value) return;
      paused.value = true;
      void api.culling.pause(runId.value);
    },
    resume() {
      if (!runId.value) return;
      paused.value = false;
      void api.culling.resume(runId.value);
    },
    cancel() {
      if (!runId.value) return;
      paused.value = false;
      void api.culling.cancel(runId.value);
      if (progress.value) progress.value = { ...progress.value, state: 'cancelling', message: '正在取消…' };
    },
  };
}
