import { defineStore } from 'pinia';
import { ref } from 'vue';

export const usePreviewPreferencesStore = defineStore('preview-preferences', () => {
  const galleryThumbLongEdge = ref<480 | 640>(480);

  async function loadHardware() {}
  async function checkMemoryPressure() {}

  return { galleryThumbLongEdge, loadHardware, checkMemoryPressure };
});
