import { createPinia } from 'pinia';
import { createApp } from 'vue';
import App from './App.vue';
import { loadFonts } from './ui';

await loadFonts();
createApp(App).use(createPinia()).mount('#app');
