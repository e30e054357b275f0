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
  /** Also while there is nothing yet to compare with, as when the photo is being decoded anew. */
  const isWanted = ref(false);
  const compareViewMode = ref<CompareViewMode>('single');
  /** In percent of the frame's width. */
  const splitPosition = ref(50);

  // A larger decode drops the unedited frame until the new one is there. The old one stays on show meanwhile,
  // or the comparison would flicker.
  const originalFrame = shallowRef<ImageData | null>(null);
  watch(
    [() => editor.originalPreviewImageData, isWanted],
    ([frame, wanted]) => {
      if (frame) originalFrame.value = frame;
      else if (!wanted) originalFrame.value = null;
    },
    { immediate: true },
  );

  const compareEnabled = computed(() => isWanted.value && originalFrame.value !== null);
  const view = computed(() => (compareEnabled.value ? compareViewMode.value : null));
  const sideBySide = computed(() => view.value === 'sideBySide');

  watch(
    () => editor.photo?.id,
    () => {
      isWanted.value = false;
    },
  );

  const originalMissing = computed(
    () =>
      isWanted.value &&
      editor.originalPreviewStatus === 'idle' &&
      (editor.status === 'ready' || editor.status === 'rendering'),
  );
  watch(originalMissing, (missing) => {
    if (missing) void editor.loadOriginalPreview();
  });
  watch(
    () => editor.originalPreviewStatus,
    (status) => {
      if (status === 'error' && !compareEnabled.value) isWanted.value = false;
    },
  );

  function toggleCompare() {
    isWanted.value = !isWanted.value;
    // After a failure, this is another try.
    if (isWanted.value) void editor.loadOriginalPreview();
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
