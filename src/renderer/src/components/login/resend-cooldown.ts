import { useNow } from '@vueuse/core';
import { computed, ref } from 'vue';

const COOLDOWN_MS = 60_000;

/** Of the whole page's life: signing out and in again does not shorten it. */
const startedAt = ref(-Infinity);

export function useResendCooldown() {
  const now = useNow({ interval: 250 });
  const secondsLeft = computed(() => {
    const left = startedAt.value + COOLDOWN_MS - now.value.getTime();
    return Math.min(60, Math.max(0, Math.ceil(left / 1000)));
  });
  return { secondsLeft, startCooldown: () => void (startedAt.value = Date.now()) };
}
