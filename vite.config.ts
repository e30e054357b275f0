import vue from '@vitejs/plugin-vue';
import { defineConfig } from 'vite';

/** The page. `scripts/build.mjs` builds it with the other two parts of the application. */
export default defineConfig({
  root: 'src/renderer',
  // The page is served from a port that changes, and from files in a package.
  base: './',
  plugins: [vue()],
  build: {
    outDir: '../../out/renderer',
    emptyOutDir: true,
    assetsInlineLimit: 0,
    modulePreload: false,
    chunkSizeWarningLimit: 4000,
    // On a busy machine every build is slow.
    rolldownOptions: { checks: { bundlerTimings: false } },
    target: 'chrome120',
  },
});
