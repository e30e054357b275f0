import { until, useDevicePixelRatio } from '@vueuse/core';
import { onBeforeUnmount, onMounted, ref, watch, type Ref } from 'vue';
import { zoomDisplayFactor, type PreviewQualityMode } from '#shared/preview-quality';
import {
  coalescePreviewUpgradeTarget,
  nextPreviewDecodeEdge,
  PREVIEW_REFINE_IDLE_MS,
  type PreviewUpgradeTarget,
} from '#shared/preview-refine-schedule';
import { longEdge, type Size } from '#shared/rect';
import { useEditorStore } from '../../stores/editor';
import { useLibraryStore } from '../../stores/library';
import { isSameFile } from '../../stores/library/merge';
import { usePreviewPreferencesStore } from '../../stores/preview-preferences';

/** A larger preview than this is decoded anew when the machine must get by with less. */
const ALWAYS_AFFORDED_EDGE = 1920;

interface RequestView {
  stageSize: Readonly<Ref<Size>>;
  /** The long edge that the whole picture has on screen, with what is cropped or scrolled away. */
  pictureEdge: Readonly<Ref<number>>;
  /** The visible part is on its way from the file. */
  isSharpening?: Readonly<Ref<boolean>>;
}

export const physicalEdge = (width: number, height: number) =>
  Math.max(width, height) * (devicePixelRatio || 1);

/** Opens what the library has selected, and asks for as many pixels as the view can show, once it rests. */
export function usePreviewRequests(view: RequestView) {
  const editor = useEditorStore();
  const library = useLibraryStore();
  const preferences = usePreviewPreferencesStore();

  const switching = () => editor.photoSwitchPhase === 'switching';
  // Tells when the window has been moved to a sharper screen.
  const { pixelRatio } = useDevicePixelRatio();

  function previewPlan(zoomFactor: number) {
    // Asked for with each frame of a drag: the element itself would have to lay out the page for its answer.
    const { width, height } = view.stageSize.value;
    const edge = physicalEdge(width || innerWidth, height || innerHeight);
    return preferences.previewEdges(edge, zoomFactor);
  }

  function currentPreviewPlan() {
    const stageEdge = longEdge(view.stageSize.value) || Infinity;
    const zoom = zoomDisplayFactor(editor.zoomPercent, editor.zoomMode);
    return previewPlan(Math.max(zoom, view.pictureEdge.value / stageEdge));
  }

  /** Whatever was looked at closely before: what is opened shows whole. */
  const openingLongEdge = () => previewPlan(1).settle;

  function openSelected() {
    const photo = library.selectedPhoto;
    if (photo) void editor.openPhoto(photo, openingLongEdge());
  }
  watch(
    () => library.selectedPhoto,
    (photo, before) => {
      if (photo?.id !== before?.id) return openSelected();
      if (!photo || !before || photo.missing) return;
      // Under the name that its file had may lie another photo, or another program may have saved it.
      if (!isSameFile(photo, before)) openSelected();
      // It was gone, such as with its drive.
      else if (before.missing && editor.status === 'error') openSelected();
    },
  );
  // Not before: the stage's size says how large the preview must be.
  onMounted(openSelected);

  // --- Larger decodes

  const refinePending = ref(false);
  const refineTargetEdge = ref<number | null>(null);
  let pendingUpgrade: PreviewUpgradeTarget | null = null;
  let upgradeTimer: ReturnType<typeof setTimeout> | undefined;

  function scheduleResolutionUpgrade() {
    if (!editor.photo || switching()) return;
    const { settle, refine } = currentPreviewPlan();
    const next = nextPreviewDecodeEdge({
      settle,
      refine,
      currentLongEdge: editor.previewLongEdge,
      runtimeCap: preferences.runtimeDowngradeCap,
    });
    const target = coalescePreviewUpgradeTarget(pendingUpgrade, next);
    if (!target) return;
    pendingUpgrade = target;
    refineTargetEdge.value = target.edge;
    clearTimeout(upgradeTimer);
    upgradeTimer = setTimeout(() => void runUpgrade(), PREVIEW_REFINE_IDLE_MS);
  }

  async function runUpgrade() {
    // What is being looked at closely comes first: both read the file, and each takes the whole machine.
    await until(() => view.isSharpening?.value ?? false).toBe(false);
    const target = pendingUpgrade;
    pendingUpgrade = null;
    if (!target || !editor.photo || switching()) return;
    refinePending.value = true;
    refineTargetEdge.value = target.edge;
    try {
      if (target.kind === 'refine') await editor.requestPreviewRefine(target.edge);
      else await editor.refreshPreviewResolution(target.edge);
    } finally {
      refinePending.value = false;
      refineTargetEdge.value = null;
    }
  }

  function cancelPreviewRefine() {
    clearTimeout(upgradeTimer);
    pendingUpgrade = null;
    refinePending.value = false;
    refineTargetEdge.value = null;
    editor.cancelPreviewRefinePass();
  }

  watch(
    [
      () => editor.previewImageData,
      () => editor.zoomPercent,
      () => editor.zoomMode,
      () => preferences.qualityMode,
      () => preferences.recommendedCap,
      view.pictureEdge,
      view.stageSize,
      pixelRatio,
    ],
    scheduleResolutionUpgrade,
  );
  watch(
    () => editor.previewStale,
    (stale) => stale && cancelPreviewRefine(),
  );
  watch(() => editor.photo?.id, cancelPreviewRefine);
  watch(
    () => preferences.runtimeDowngradeCap,
    (cap) => {
      if (cap === null) return;
      cancelPreviewRefine();
      if (editor.photo && editor.previewLongEdge > Math.max(ALWAYS_AFFORDED_EDGE, cap)) {
        void editor.refreshPreviewResolution(cap, { smaller: true });
      }
    },
  );

  function setPreviewQuality(mode: PreviewQualityMode) {
    preferences.setQualityMode(mode);
    void editor.refreshPreviewResolution(openingLongEdge(), { smaller: true });
  }

  onBeforeUnmount(cancelPreviewRefine);

  return { refinePending, refineTargetEdge, setPreviewQuality };
}
