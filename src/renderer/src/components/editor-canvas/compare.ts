import { computed, ref, shallowRef, watch } from 'vue';
import { clamp } from '#shared/clamp';
import { useEditorStore } from '../../stores/editor';

export type CompareViewMode = 'single' | 'split' | 'sideBySide';

export const COMPARE_VIEW_OPTIONS: readonly { value: CompareViewMode; label: string }[] = [
  { value: 'single', label: '单图对比' },
  { value: 'split', label: '分割对比' },
  { value: 'sideBySide', label: '并排对比' },
];

/** The unedited frame beside the graded one. The chosen view outlives the photo, the comparison does not. */
export function useCompare() {
  const editor = useEditorStore();
  const compareEnabled = ref(false);
  const compareViewMode = ref<CompareViewMode>('single');
  /** In percent of the frame's width. */
  const splitPosition = ref(50);

  const view = computed(() => (compareEnabled.value ? compareViewMode.value : null));
  const sideBySide = computed(() => view.value === 'sideBySide');

  // A larger decode drops the unedited frame until the new one is there. The old one stays on show meanwhile,
  // or the comparison would flicker.
  const originalFrame = shallowRef<ImageData | null>(null);
  watch(
    [() => editor.originalPreviewImageData, compareEnabled],
    ([frame, enabled]) => {
      if (frame) originalFrame.value = frame;
      else if (!enabled) originalFrame.value = null;
    },
    { immediate: true },
  );

  watch(
    () => editor.photo?.id,
    () => {
      compareEnabled.value = false;
    },
  );

  const originalMissing = computed(
    () =>
      compareEnabled.value &&
      editor.originalPreviewImageData === null &&
      (editor.status === 'ready' || editor.status === 'rendering'),
  );
  watch(originalMissing, (missing) => {
    if (missing) void editor.loadOriginalPreview();
  });

  async function toggleCompare() {
    if (compareEnabled.value) {
      compareEnabled.value = false;
      return;
    }
    await editor.loadOriginalPreview();
    if (editor.originalPreviewImageData) compareEnabled.value = true;
  }

  function setSplitPosition(percent: number) {
    splitPosition.value = clamp(Math.round(percent), 0, 100);
  }

  return {
    compareEnabled,
    compareViewMode,
    view,
    sideBySide,
    originalFrame,
    splitPosition,
    setSplitPosition,
    toggleCompare,
  };
}
