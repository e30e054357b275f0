import vue from '@vitejs/plugin-vue';
import { defineConfig, type Plugin } from 'vite';

/**
 * Reka UI asks its reactive set of modal layers about each single one, and Vue remembers for ever what was asked
 * for: no closed dialog or list was ever freed. Its members as a whole are remembered once.
 */
function freeClosedLayers(): Plugin {
  const layers = 'context.layersWithOutsidePointerEventsDisabled';
  return {
    name: 'free-closed-layers',
    transform: {
      filter: { id: /reka-ui\/dist\/DismissableLayer\/DismissableLayer\.js$/ },
      handler(code) {
        const freed = code.replace(`${layers}.has(layer)`, `[...${layers}].includes(layer)`);
        if (freed === code) this.error('Reka UI has changed here: see whether closed dialogs are freed');
        return { code: freed, map: null };
      },
    },
  };
}

/** The page. `scripts/build.mjs` builds it with the other two parts of the application. */
export default defineConfig({
  root: 'src/renderer',
  // The page is served from a port that changes, and from files in a package.
  base: './',
  plugins: [vue(), freeClosedLayers()],
  build: {
    outDir: '../../out/renderer',
    emptyOutDir: true,
    assetsInlineLimit: 0,
    modulePreload: { polyfill: false },
    chunkSizeWarningLimit: 4000,
    // On a busy machine every build is slow.
    rolldownOptions: { checks: { bundlerTimings: false } },
    target: 'chrome120',
  },
});
