import { createApp } from 'vue';
import { loadFonts, setLook } from '..';
import SheetPage from './SheetPage.vue';

// Every control in all its states: /ui-sheet.html?look=shell or ?look=editor on the development server.
// Never part of the built application.
setLook(new URLSearchParams(location.search).get('look') === 'shell' ? 'shell' : 'editor');
await loadFonts();
createApp(SheetPage).mount('#app');
