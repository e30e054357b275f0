import { createApp } from 'vue';
import { loadFonts } from '..';
import SheetPage from './SheetPage.vue';

// Every control in all its states: /ui-sheet.html on the development server.
// Never part of the built application.
await loadFonts();
createApp(SheetPage).mount('#app');
