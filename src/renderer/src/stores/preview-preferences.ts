import { defineStore } from 'pinia';

export const usePreviewPreferencesStore = defineStore('preview-preferences', () => {
  async function loadHardware() {}
  async function checkMemoryPressure() {}

  return { loadHardware, checkMemoryPressure };
});
