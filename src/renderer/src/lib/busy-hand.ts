import { until, useEventListener } from '@vueuse/core';
import { computed, onScopeDispose, shallowRef, watch } from 'vue';

/** A hand that pauses within its work goes on sooner. */
const REST_MS = 500;

const isAtWork = shallowRef(false);

/** The hand has the machine to itself: what nobody waits for is put off. */
export const handGoesFirst = shallowRef(false);
export const handRests = () => until(handGoesFirst).toBe(false);

/** For what can wait in any case. */
export const handIsStill = () => until(isAtWork).toBe(false);

/** While the surrounding component lives. What comes of the search may be what the hand is after: then it goes on. */
export function letHandGoFirst(isSearchAwaited: () => boolean) {
  let rest: ReturnType<typeof setTimeout> | undefined;

  function note({ type, buttons }: { type: string; buttons?: number }) {
    const works = Boolean(buttons) || type === 'wheel' || type === 'keydown';
    if (works) {
      clearTimeout(rest);
      rest = undefined;
      isAtWork.value = true;
    }
    if (!buttons && isAtWork.value) rest ??= setTimeout(() => (isAtWork.value = false), REST_MS);
  }
  const events = ['pointerdown', 'pointermove', 'pointerup', 'pointercancel', 'wheel', 'keydown'] as const;
  useEventListener(window, [...events], note, { capture: true, passive: true });

  const goesFirst = computed(() => isAtWork.value && !isSearchAwaited());
  watch(goesFirst, (now) => (handGoesFirst.value = now), { flush: 'sync' });
  onScopeDispose(() => {
    clearTimeout(rest);
    isAtWork.value = false;
    handGoesFirst.value = false;
  });
}
