import { resolve } from 'node:path';
import { chromium } from 'playwright-core';
import { createServer } from 'vite';
import type { PixelCrop } from '../src/renderer/src/lib/face-landmarks-roi';
import { findBrowser } from '../src/shell/browser';

type Vision = typeof import('../src/renderer/src/lib/portrait-vision');

const PAGE = `<script type="module">
  import { runPortraitVision } from '/src/lib/portrait-vision.ts';
  Object.assign(globalThis, { runPortraitVision });
</script>`;

/** The page's own face models, in a browser without a window. */
export async function openFaceMeshes(model: string) {
  const server = await createServer({
    configFile: false,
    root: 'src/renderer',
    cacheDir: resolve('.cache/vite'),
    logLevel: 'error',
    server: { host: '127.0.0.1', port: 0, hmr: false, watch: null },
    optimizeDeps: { noDiscovery: true, include: ['vue', '@vueuse/core', '@mediapipe/tasks-vision'] },
  });
  await server.listen();
  const [address] = server.resolvedUrls!.local;
  const browser = await chromium.launch({
    executablePath: findBrowser(),
    args: ['--enable-unsafe-swiftshader'],
  });
  const page = await browser.newPage();
  let photo = '';
  await page.route('**/vision.html', (route) => route.fulfill({ contentType: 'text/html', body: PAGE }));
  await page.route('**/photo', (route) => route.fulfill({ path: photo }));
  await page.route('**/mediapipe/**', (route) => {
    const name = new URL(route.request().url()).pathname;
    return route.fulfill({ path: name.endsWith('/face_landmarker.task') ? model : `resources${name}` });
  });
  // The shell's own addresses mean nothing here.
  await page.addInitScript(() => {
    const { fetch } = window;
    window.fetch = (address, ...rest) => fetch(String(address).replace('pellux-asset:/', ''), ...rest);
  });
  await page.goto(`${address}vision.html`);

  return {
    /** Of the whole photo, then of each part: all meshes found, in fractions of what was looked at. */
    async find(path: string, parts: readonly PixelCrop[]): Promise<Float32Array[][]> {
      photo = path;
      const found = await page.evaluate(async (crops) => {
        const { runPortraitVision } = globalThis as unknown as Vision;
        const bitmap = await createImageBitmap(await (await fetch('/photo')).blob());
        const context = new OffscreenCanvas(bitmap.width, bitmap.height).getContext('2d')!;
        context.drawImage(bitmap, 0, 0);
        const picture = context.getImageData(0, 0, bitmap.width, bitmap.height);
        const whole = await runPortraitVision('faceMeshes', picture, 0);
        const closer = crops.length > 0 ? await runPortraitVision('faceMeshes', picture, 0, crops) : [];
        return [...whole, ...closer].map((meshes) => meshes.map((mesh) => Array.from(mesh)));
      }, parts);
      return found.map((meshes) => meshes.map((mesh) => Float32Array.from(mesh)));
    },
    async close() {
      await browser.close();
      await server.close();
    },
  };
}
