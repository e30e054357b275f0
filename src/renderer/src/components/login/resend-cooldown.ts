import { useIntervalFn } from '@vueuse/core';
import { computed, ref } from 'vue';

const COOLDOWN_MS = 60_000;

/** Ends with the login page: the service itself refuses a second code that comes too soon. */
export function useResendCooldown() {
  const startedAt = ref(-Infinity);
  const now = ref(Date.now());
  const secondsLeft = computed(() =>
    Math.max(0, Math.ceil((startedAt.value + COOLDOWN_MS - now.value) / 1000)),
  );

  useIntervalFn(() => {
    now.value = Date.now();
    // The clock was set back.
    if (startedAt.value > now.value) startedAt.value = now.value;
  }, 250);

  function startCooldown() {
    startedAt.value = now.value = Date.now();
  }

  return { secondsLeft, startCooldown };
}
