import { createApp } from 'vue';
import { setLook } from '..';
import SheetPage from './SheetPage.vue';

// Every control in all its states: /ui-sheet.html?look=shell or ?look=editor on the development server.
// Never part of the built application.
setLook(new URLSearchParams(location.search).get('look') === 'shell' ? 'shell' : 'editor');
createApp(SheetPage).mount('#app');
