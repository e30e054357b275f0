import { refAutoReset } from '@vueuse/core';
import { watch } from 'vue';
import { useEditorStore } from '../../stores/editor';

const SHOWN_MS = 1500;

/** The single face that the sliders act on from now on, for a moment: otherwise one would have to guess whom they mean. */
export function useMarkedFace() {
  const editor = useEditorStore();
  const marked = refAutoReset<number | null>(null, SHOWN_MS);
  watch(
    () => {
      const { reshapeTarget, reshapeFaceIndex = null } = editor.params ?? {};
      return [editor.photo?.id, reshapeTarget === 'face' ? reshapeFaceIndex : null] as const;
    },
    ([photoId, face], [photoBefore]) => (marked.value = photoId === photoBefore ? face : null),
  );
  return marked;
}
