import { defineStore } from 'pinia';

export const useCloudLinkStore = defineStore('cloud-link', () => {
  async function bootstrap() {}
  function teardownListeners() {}

  return { bootstrap, teardownListeners };
});
