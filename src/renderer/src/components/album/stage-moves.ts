/*
 * Turns pointer drags and arrow keys into places on the stage and hands them to `moveTo`; from
 * `grab` to `letGo` the one item in `dragged` follows its pointer.
 */
import { ref, type ShallowRef } from 'vue';
import { clamp } from '#shared/clamp';
import { arrowSteps } from '../../lib/arrow-keys';

/** In fractions of the stage. */
export interface StagePlace {
  left: number;
  top: number;
}

const KEY_STEP = 0.01;

/** Pointer and arrow keys move what lies on a stage. Its centre follows the pointer. */
export function useStageMoves(
  stage: Readonly<ShallowRef<HTMLElement | null>>,
  moveTo: (id: number, place: StagePlace) => void,
) {
  const dragged = ref<{ id: number; pointerId: number } | null>(null);

  function grab({ currentTarget, pointerId }: PointerEvent, id: number) {
    dragged.value = { id, pointerId };
    // Keeps the move events coming to this element when the pointer runs ahead of it.
    (currentTarget as Element).setPointerCapture(pointerId);
  }

  function follow({ pointerId, clientX, clientY }: PointerEvent) {
    // A second finger has another id and is ignored; with nothing grabbed, no pointer matches.
    if (!stage.value || pointerId !== dragged.value?.pointerId) return;
    const { left, top, width, height } = stage.value.getBoundingClientRect();
    if (!(width > 0 && height > 0)) return;
    // On a stage 400 wide that begins at 100, a `clientX` of 300 gives 0.5.
    moveTo(dragged.value.id, {
      left: clamp((clientX - left) / width, 0, 1),
      top: clamp((clientY - top) / height, 0, 1),
    });
  }

  /** True when the key was one of these. */
  function moveByKey(event: KeyboardEvent, id: number, from: StagePlace): boolean {
    const steps = arrowSteps(event);
    if (!steps) return false;
    event.preventDefault();
    moveTo(id, {
      left: clamp(from.left + steps.x * KEY_STEP, 0, 1),
      top: clamp(from.top + steps.y * KEY_STEP, 0, 1),
    });
    return true;
  }

  return { dragged, grab, follow, letGo: () => void (dragged.value = null), moveByKey };
}
