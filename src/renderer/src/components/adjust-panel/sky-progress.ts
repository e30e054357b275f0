/*
 * Drives a progress bar for work whose length is unknown. Starting sets an eased ticker and a
 * watchdog going; a change in the editor store or the watchdog then ends the run, which shows 100
 * and a closing text for a moment before everything is reset. The ticker's active state marks a
 * run in progress, so an outcome counts once.
 */
import { useIntervalFn, useTimeoutFn } from '@vueuse/core';
import { ref, watch } from 'vue';
import { useEditorStore } from '../../stores/editor';

const SKY_PHASES = [
  { below: 22, text: '分析天空区域…' },
  { below: 52, text: '生成天空蒙版…' },
  { below: 82, text: '合成天空效果…' },
];
const LAST_PHASE = '精修边缘…';
const START = 4;
/** Nobody knows how long it takes: the bar nears this and never passes it. */
const NEARLY_DONE = 90;
const PACE_MS = 3200;
const TICK_MS = 80;
const LONGEST_MS = 45_000;
const SHOW_SUCCESS_MS = 420;
const SHOW_FAILURE_MS = 1600;

/** How the search for the sky goes on, until a frame shows the new one or says that it can't be had. */
export function useSkyProgress() {
  const editor = useEditorStore();
  const isLoading = ref(false);
  const progress = ref(0);
  const phase = ref('');
  let startedAt = 0;

  const show = (value: number) => {
    progress.value = value;
    // The first limit above the value wins: 22 is already in the second phase, and from 82 on the
    // last text stands.
    phase.value = SKY_PHASES.find(({ below }) => value < below)?.text ?? LAST_PHASE;
  };
  const ticker = useIntervalFn(
    () => {
      // After 3200 ms the share is 1 - 1/e = 0.632, so the bar stands at 4 + 0.632 × 86 = 58.4.
      const eased = START + (1 - Math.exp((startedAt - performance.now()) / PACE_MS)) * (NEARLY_DONE - START);
      // The bar must not run backwards.
      show(Math.max(progress.value, eased));
    },
    TICK_MS,
    { immediate: false },
  );
  const watchdog = useTimeoutFn(() => finish(false), LONGEST_MS, { immediate: false });
  const success = useTimeoutFn(stop, SHOW_SUCCESS_MS, { immediate: false });
  const failure = useTimeoutFn(stop, SHOW_FAILURE_MS, { immediate: false });

  function stopTimers() {
    // This stop is each timer's own and hides the function below within the loop.
    for (const { stop } of [watchdog, success, failure]) stop();
    ticker.pause();
  }

  function start() {
    stopTimers();
    isLoading.value = true;
    startedAt = performance.now();
    show(START);
    ticker.resume();
    watchdog.start();
  }

  function stop() {
    stopTimers();
    isLoading.value = false;
    progress.value = 0;
    phase.value = '';
  }

  function finish(succeeded: boolean) {
    // Without a run in progress, later changes of the store are ignored.
    if (!ticker.isActive.value) return;
    stopTimers();
    progress.value = 100;
    phase.value = succeeded ? '完成' : (editor.previewWarning ?? '处理失败，已保持原图');
    (succeeded ? success : failure).start();
  }

  watch(
    () => [editor.newSky, editor.status] as const,
    ([sky, status]) => {
      // A sky that belongs to another preset than the chosen one does not end the run.
      if (status === 'error') finish(false);
      else if (sky && sky.preset === editor.params?.skyReplacePreset) finish(!sky.failed);
    },
  );
  watch(() => editor.photo?.id, stop);
  // Taken back while it was being looked for.
  watch(
    () => editor.params?.skyReplacePreset,
    (preset) => preset || stop(),
  );

  return { isLoading, progress, phase, start, stop };
}
