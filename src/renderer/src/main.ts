import { createPinia } from 'pinia';
import { createApp } from 'vue';
import App from './App.vue';
import './ui';

createApp(App).use(createPinia()).mount('#app');
