import { onBeforeUnmount, ref, type Ref } from 'vue';
import { slotAt } from './strip-layout';

const LONG_PRESS_MS = 340;
const DRAG_MOVE_SLOP = 8;
const EDGE_ZONE = 36;
const EDGE_STEP = 14;

interface Drag {
  photoId: string;
  /** The photo goes before the one that stands at this place now. */
  slot: number;
}

/** A long press takes a photo out of the strip's order, to be dropped at another place. */
export function useDragReorder(
  scroller: Readonly<Ref<HTMLElement | null>>,
  strip: { count: () => number; onStart: () => void; onDrop: (drag: Drag) => void },
) {
  const drag = ref<Drag | null>(null);
  let release = () => {};

  const slotOf = ({ clientX }: PointerEvent) => {
    const { left } = scroller.value!.getBoundingClientRect();
    return slotAt(clientX - left + scroller.value!.scrollLeft, strip.count());
  };

  function press(down: PointerEvent, photoId: string) {
    release();
    const timer = setTimeout(() => {
      drag.value = { photoId, slot: slotOf(down) };
      strip.onStart();
    }, LONG_PRESS_MS);

    const ofThisPress = (handle: (event: PointerEvent) => void) => (event: PointerEvent) => {
      if (event.pointerId === down.pointerId) handle(event);
    };
    const onMove = ofThisPress((event) => {
      if (drag.value) moveTo(event);
      else if (Math.hypot(event.clientX - down.clientX, event.clientY - down.clientY) > DRAG_MOVE_SLOP) {
        release();
      }
    });
    // A cancelled pointer has no place of its own: the last one counts.
    const onEnd = ofThisPress(() => {
      const dropped = drag.value;
      release();
      if (dropped) strip.onDrop(dropped);
    });

    addEventListener('pointermove', onMove);
    addEventListener('pointerup', onEnd);
    addEventListener('pointercancel', onEnd);
    release = () => {
      clearTimeout(timer);
      drag.value = null;
      removeEventListener('pointermove', onMove);
      removeEventListener('pointerup', onEnd);
      removeEventListener('pointercancel', onEnd);
    };
  }

  function moveTo(event: PointerEvent) {
    event.preventDefault();
    const { left, right } = scroller.value!.getBoundingClientRect();
    if (event.clientX < left + EDGE_ZONE) scroller.value!.scrollLeft -= EDGE_STEP;
    else if (event.clientX > right - EDGE_ZONE) scroller.value!.scrollLeft += EDGE_STEP;
    drag.value = { ...drag.value!, slot: slotOf(event) };
  }

  onBeforeUnmount(() => release());
  return { drag, press };
}
