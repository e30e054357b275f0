import { refAutoReset } from '@vueuse/core';
import { computed, watch } from 'vue';
import { useEditorStore } from '../../stores/editor';

const SHOWN_MS = 1500;

/**
 * The face that a single person's sliders act on, for a moment once the user has chosen them: otherwise one would have to
 * guess whom they mean. A photo that is opened brings its own choice, and shows nothing but itself.
 */
export function useMarkedFace() {
  const editor = useEditorStore();
  const marked = refAutoReset<number | null>(null, SHOWN_MS);
  const isSingle = computed(() => editor.params?.reshapeTarget === 'face');
  /** Its face may be found only later. */
  let isChosen = false;
  watch(isSingle, (now) => (isChosen = now && editor.photoSwitchPhase === null), { flush: 'sync' });
  watch(
    () => editor.photo?.id,
    () => {
      isChosen = false;
      marked.value = null;
    },
    { flush: 'sync' },
  );
  watch(
    () => (isSingle.value ? (editor.params?.reshapeFaceIndex ?? null) : null),
    (face) => (marked.value = isChosen ? face : null),
  );
  return marked;
}
