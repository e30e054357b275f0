/*
 * Turns pointer events on the picture into calls to the editor store, which holds the masks. A
 * press either sets a single point or starts a gesture with the brush or a gradient; moves and the
 * release then count only if they come from the pointer that began it. The gesture lives here, but
 * a gradient's starting point is read back from the store.
 */
import { computed, ref, shallowRef, type Ref } from 'vue';
import type { Point } from '#shared/rect';
import { takeKeysBack } from '../../lib/editable-target';
import { useEditorStore } from '../../stores/editor';
import { canvasEventToNorm } from './canvas-coordinates';
import type { FrameView } from './frame-view';

/** The hand on the picture while a mask tool is active. Each handler answers whether it has used the event. */
export function useMaskPointer(
  graded: Readonly<Ref<HTMLElement | null>>,
  view: Readonly<Ref<FrameView | null>>,
) {
  const editor = useEditorStore();

  /** Of the brush or a gradient. */
  let gesture: { pointerId: number; last: Point } | null = null;
  /** From the frame's corner. */
  const cursor = shallowRef<Point | null>(null);
  const isPointing = computed(() => editor.samPickMode || editor.manualMaskMode !== null);
  const isDrawing = ref(false);

  const isGradient = () =>
    editor.manualMaskMode === 'linear-gradient' || editor.manualMaskMode === 'radial-gradient';

  function placeOf(event: { clientX: number; clientY: number }): Point | null {
    const box = graded.value?.getBoundingClientRect();
    return box && view.value ? canvasEventToNorm(event, box, view.value) : null;
  }

  function followWithCursor({ clientX, clientY }: PointerEvent) {
    const box = editor.manualMaskMode && editor.photo ? graded.value?.getBoundingClientRect() : null;
    const isInside =
      box && clientX >= box.left && clientX <= box.right && clientY >= box.top && clientY <= box.bottom;
    // In screen pixels, unlike the places that go to the store: at 130 over a box whose left edge
    // is at 100, x is 30.
    cursor.value = isInside ? { x: clientX - box.left, y: clientY - box.top } : null;
  }

  function press(event: PointerEvent): boolean {
    followWithCursor(event);
    // While a gesture runs, another button or finger is used up without effect; otherwise the
    // event is left to other handlers.
    if (event.button !== 0 || !editor.photo || gesture) return gesture !== null;
    const picks = editor.samPickMode && !editor.samPickBusy;
    const tool = editor.manualMaskMode;
    if (!picks && !tool) return false;
    takeKeysBack(event);
    const at = placeOf(event);
    // Without a place nothing is drawn, yet the press counts as used.
    if (!at) return true;
    editor.replaceLostToolLayer();
    // Only a pick gets here without a tool; if both are on, the tool wins.
    if (!tool) {
      void editor.addSamDraftPoint(at.x, at.y, event.altKey ? 0 : 1);
    } else if (tool === 'brush' || isGradient()) {
      gesture = { pointerId: event.pointerId, last: at };
      isDrawing.value = true;
      // Keeps moves and the release coming here when the pointer leaves the element.
      (event.currentTarget as HTMLElement).setPointerCapture(event.pointerId);
      if (tool === 'brush') {
        void editor.appendBrushPoint(at.x, at.y, event.altKey || editor.brushErase, true);
      } else {
        editor.holdGradient(at);
        void editor.applyGradientDrag(at.x, at.y, at.x, at.y, true);
      }
    } else void editor.sampleRangeAt(at.x, at.y);
    return true;
  }

  function move(event: PointerEvent): boolean {
    followWithCursor(event);
    // Without a gesture the right side is undefined, which no pointer's id equals, so past this
    // line there is a gesture.
    if (event.pointerId !== gesture?.pointerId) return false;
    // The browser reports several moves as one: without them, quick curves would get corners.
    const moves = event.getCoalescedEvents();
    // A gradient needs just the newest place, and an empty list falls back to the event itself.
    for (const step of editor.manualMaskMode === 'brush' && moves.length > 0 ? moves : [event]) {
      const at = placeOf(step);
      if (!at) continue;
      gesture.last = at;
      if (editor.manualMaskMode === 'brush') {
        void editor.appendBrushPoint(at.x, at.y, event.altKey || editor.brushErase, false);
      }
    }
    dragGradient(true);
    return true;
  }

  // Needs both the gesture and the store's starting point, so release has to call it before it
  // clears either.
  function dragGradient(isLive: boolean) {
    const start = editor.manualDragStart;
    if (!gesture || !start || !isGradient()) return;
    const { x, y } = gesture.last;
    void editor.applyGradientDrag(start.x, start.y, x, y, isLive);
  }

  function release(event: PointerEvent): boolean {
    if (event.pointerId !== gesture?.pointerId) return false;
    // One that the system takes away tells no place any more.
    if (event.type !== 'pointercancel') gesture.last = placeOf(event) ?? gesture.last;
    if (editor.manualMaskMode === 'brush') void editor.finishBrushStroke();
    dragGradient(false);
    editor.holdGradient(null);
    gesture = null;
    isDrawing.value = false;
    return true;
  }

  const leave = () => void (cursor.value = null);

  return { press, move, release, leave, cursor, isPointing, isDrawing };
}
