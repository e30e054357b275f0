import { readFileSync } from 'node:fs';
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

/** The parts of the Chinese font for which the page's first picture waits load beside its scripts. */
function preloadChinese(): Plugin {
  const font = 'node_modules/@fontsource-variable/noto-sans-sc';
  const sample = JSON.parse(readFileSync('src/renderer/src/ui/chinese-sample.json', 'utf8')) as string;
  const isIn = (code: number, ranges: string) =>
    ranges.split(',').some((range) => {
      const [from, to = from] = range.slice('U+'.length).split('-');
      return code >= parseInt(from, 16) && code <= parseInt(to, 16);
    });
  return {
    name: 'preload-chinese',
    transformIndexHtml: {
      // Before the files get their names in the build.
      order: 'pre',
      handler() {
        const styles = readFileSync(`${font}/wght.css`, 'utf8');
        const parts = [...styles.matchAll(/url\(\.\/(.+?)\)[^}]+unicode-range: ([^;]+)/g)];
        return [...sample].map((character) => {
          const [, file] = parts.find(([, , ranges]) => isIn(character.codePointAt(0)!, ranges))!;
          const attrs = { rel: 'preload', as: 'font', crossorigin: true, href: `../../${font}/${file}` };
          return { tag: 'link', attrs, injectTo: 'head' };
        });
      },
    },
  };
}

/** The page. `scripts/build.mjs` builds it with the other two parts of the application. */
export default defineConfig({
  root: 'src/renderer',
  // The page is served from a port that changes, and from files in a package.
  base: './',
  plugins: [vue(), freeClosedLayers(), preloadChinese()],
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
