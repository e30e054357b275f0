import { useLocalStorage } from '@vueuse/core';
import { defineStore } from 'pinia';
import { computed } from 'vue';
import type { AuthSession } from '#shared/auth-types';

export const useAuthStore = defineStore('auth', () => {
  const session = useLocalStorage<AuthSession | null>('orvane.auth.v1', null, {
    serializer: { read: readSession, write: (value) => JSON.stringify(value) },
  });
  const isLoggedIn = computed(() => Boolean(session.value?.token));

  async function refreshClientConfig() {
    await api.auth.getClientConfig().catch(() => null);
  }

  return { session, isLoggedIn, refreshClientConfig };
});

function readSession(text: string): AuthSession | null {
  try {
    return JSON.parse(text) as AuthSession | null;
  } catch {
    return null;
  }
}
