import { createPinia } from 'pinia';
import { createApp } from 'vue';
import App from './App.vue';
import { tellStorageFailure } from './lib/stored-value';
import { loadFonts } from './ui';

window.addEventListener('pellux:storage-failed', tellStorageFailure);
await loadFonts();
createApp(App).use(createPinia()).mount('#app');
