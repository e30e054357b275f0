import { useDebounceFn } from '@vueuse/core';
import { watch, type Ref } from 'vue';
import { clamp } from '#shared/clamp';
import { UNIT } from '#shared/displayed-frame';
import type { Rect, Size } from '#shared/rect';
import { useEditorStore } from '../../stores/editor';

const REST_MS = 100;
const WHOLE: Rect = { x: 0, y: 0, ...UNIT };

interface ScrolledView {
  stageSize: Readonly<Ref<Size>>;
  /** Of the frame on screen. */
  stackSize: Readonly<Ref<Size>>;
  zoomed: Readonly<Ref<boolean>>;
  sideBySide: Readonly<Ref<boolean>>;
  primaryScrollTarget: () => HTMLElement | null;
}

/** Tells the store how much of the frame is on screen, once that rests. Answers what each scroll has to call. */
export function useVisiblePart(view: ScrolledView) {
  const { stageSize, stackSize, zoomed, sideBySide } = view;
  const editor = useEditorStore();

  function visiblePart(): Rect | null {
    // There each frame lies in a surface of its own.
    if (sideBySide.value) return null;
    const pane = view.primaryScrollTarget();
    if (!zoomed.value || !pane) return WHOLE;
    const { width, height } = stackSize.value;
    const [x, across] = along(pane.scrollLeft, pane.clientWidth, width);
    const [y, down] = along(pane.scrollTop, pane.clientHeight, height);
    return { x, y, width: across, height: down };
  }

  const tellAtRest = useDebounceFn(() => editor.noteVisiblePart(visiblePart()), REST_MS);
  function noteChange() {
    editor.noteVisiblePart(zoomed.value ? null : visiblePart());
    if (zoomed.value) void tellAtRest();
  }
  watch([stageSize, stackSize, zoomed, sideBySide], noteChange, { immediate: true });
  return noteChange;
}

function along(start: number, length: number, whole: number) {
  const share = clamp(length / whole, 0, 1);
  return [clamp(start / whole, 0, 1 - share), share] as const;
}
