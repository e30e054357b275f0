/*
 * Starts the app: the storage listeners are in place before the fonts are awaited, and mounting
 * comes last.
 */
import { createPinia } from 'pinia';
import { createApp } from 'vue';
import App from './App.vue';
import { finishStoring, tellStorageFailure } from './lib/stored-value';
import { photoIndexWritten } from './stores/workspace/photo-index';
import { loadFonts } from './ui';

window.addEventListener('pellux:storage-failed', tellStorageFailure);
window.addEventListener('pellux:before-close', ({ detail }) => {
  // These writes are synchronous; only the photo index has to be waited for.
  finishStoring();
  detail.waitUntil(photoIndexWritten());
});
await loadFonts();
createApp(App).use(createPinia()).mount('#app');
