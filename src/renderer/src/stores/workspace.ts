import { defineStore } from 'pinia';
import { shallowRef, ref } from 'vue';
import type { ProjectRecord } from '#shared/library-types';

export const useWorkspaceStore = defineStore('workspace', () => {
  const view = ref<'home' | 'project'>('home');
  const activeProject = shallowRef<ProjectRecord | null>(null);

  function backToHome() {
    view.value = 'home';
  }

  return { view, activeProject, backToHome };
});
