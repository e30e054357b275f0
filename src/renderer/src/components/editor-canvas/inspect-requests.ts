import { useDevicePixelRatio } from '@vueuse/core';
import { onBeforeUnmount, ref, watch, type Ref } from 'vue';
import { inspectOverlayNeedsSessionBind } from '#shared/inspect-overlay';
import { PREVIEW_REFINE_IDLE_MS } from '#shared/preview-refine-schedule';
import type { Size } from '#shared/rect';
import { useEditorStore } from '../../stores/editor';
import { usePreviewPreferencesStore } from '../../stores/preview-preferences';
import { physicalEdge } from './preview-requests';
import type { ShownFrame } from './shown-frame';

interface InspectView {
  stageSize: Readonly<Ref<Size>>;
  nativeSize: Readonly<Ref<Size>>;
  shownPercent: Readonly<Ref<number>>;
  shown: Readonly<Ref<ShownFrame | null>>;
  cropToolOpen: Readonly<Ref<boolean>>;
  compareEnabled: Readonly<Ref<boolean>>;
  primaryScrollTarget: () => HTMLElement | null;
}

/** Asks for the visible part of the source file, once the view rests. */
export function useInspectRequests(view: InspectView) {
  const editor = useEditorStore();
  const preferences = usePreviewPreferencesStore();
  const { pixelRatio } = useDevicePixelRatio();
  let inspectTimer: ReturnType<typeof setTimeout> | undefined;

  /** From a change on, until its piece is there or isn't to come. */
  const isSharpening = ref(false);

  function scheduleInspectOverlay() {
    isSharpening.value = true;
    clearTimeout(inspectTimer);
    const mine = setTimeout(async () => {
      const isWorthAnother = await syncInspectOverlay();
      if (mine !== inspectTimer) return;
      if (isWorthAnother) scheduleInspectOverlay();
      else isSharpening.value = false;
    }, PREVIEW_REFINE_IDLE_MS);
    inspectTimer = mine;
  }

  async function syncInspectOverlay() {
    const pane = view.primaryScrollTarget();
    // The frame of the newest edit is still to come, and needs the whole machine.
    const isEarly = editor.photoSwitchPhase === 'switching' || editor.previewStale;
    if (!editor.photo || isEarly || !pane) return false;
    const { width, height } = view.nativeSize.value;
    return editor.syncInspectOverlay({
      scrollLeft: pane.scrollLeft,
      scrollTop: pane.scrollTop,
      viewWidth: pane.clientWidth,
      viewHeight: pane.clientHeight,
      physicalStageEdge: physicalEdge(pane.clientWidth, pane.clientHeight),
      previewDisplay: { width, height },
      shownPercent: view.shownPercent.value,
      memoryPressure: preferences.runtimeDowngradeReason === 'memory',
      compareEnabled: view.compareEnabled.value,
      cropUi: view.cropToolOpen.value,
    });
  }

  watch(
    [
      () => editor.zoomMode,
      view.shownPercent,
      () => view.shown.value?.geometry,
      // A new frame is mostly one of a new edit.
      () => editor.previewImageData,
      () => editor.previewPaintEpoch,
      () => editor.previewStale,
      view.cropToolOpen,
      view.compareEnabled,
      view.stageSize,
      pixelRatio,
    ],
    scheduleInspectOverlay,
    { immediate: true },
  );
  // Found or sought in vain: both may be what the edit has waited for.
  watch([() => editor.faceGeomsStatus, () => editor.skinAlphaStatus, () => editor.bodyPoseStatus], () => {
    if (editor.params && inspectOverlayNeedsSessionBind(editor.params)) scheduleInspectOverlay();
  });

  onBeforeUnmount(() => {
    clearTimeout(inspectTimer);
    isSharpening.value = false;
  });

  return { scheduleInspectOverlay, isSharpening };
}
