import { link, mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import sharp from 'sharp';
import { startApp, type StartedApp } from '../tests/support/app';
import { photograph } from './live-loop';
import type { Benchmark, Row } from './measure';
import { dragExposure, pageOf, rest } from './page';

/** How many photos have a picture of their own; more would not be told apart. */
const PICTURES = 12;
const SECTIONS = ['风格', '影调', '色彩', '细节', 'HSL', '曲线', '分离色调'];

/** The retouch page under the hand, in the real window. */
export const retouch: Benchmark = {
  name: 'retouch',
  async measure() {
    const few = await withPhotos(50, async (app) => [
      await scrollStrip(app, 50),
      ...(await switchPhotos(app)),
      await dragWithEveryPanelOpen(app),
    ]);
    const many = await withPhotos(5000, async (app) => [await scrollStrip(app, 5000)]);
    return [...few, ...many];
  },
};

/** Each picture has its own grey in its corner. */
const greyOf = (index: number) => 20 * index;

async function withPhotos(count: number, measure: (app: StartedApp) => Promise<Row[]>): Promise<Row[]> {
  const app = await startApp({ signedIn: true });
  try {
    const folder = join(app.dataDir, 'photos');
    await mkdir(folder);
    const pathOf = (index: number) => join(folder, `DSC_${String(index).padStart(4, '0')}.jpg`);
    const picture = await photograph(6000, 4000).png({ compressionLevel: 0 }).toBuffer();
    for (let index = 0; index < count; index++) {
      if (index >= PICTURES) {
        await link(pathOf(index % PICTURES), pathOf(index));
        continue;
      }
      const [r, g, b] = Array<number>(3).fill(greyOf(index));
      const background = { r: r!, g: g!, b: b! };
      const corner = { create: { width: 800, height: 800, channels: 3 as const, background } };
      await sharp(picture)
        .composite([{ input: corner, left: 0, top: 0 }])
        .jpeg({ quality: 92 })
        .toFile(pathOf(index));
    }
    app.desktop.openFiles = () => Array.from({ length: count }, (_, index) => pathOf(index));
    const { until, click } = pageOf(app);
    await click('打开照片');
    await until(`document.querySelector('[role=option] img')?.complete`);
    await until(`document.querySelector('canvas[aria-label="效果图"]')?.width > 600`);
    await rest(2000);
    return await measure(app);
  } finally {
    await app.quit();
    await rm(app.dataDir, { recursive: true, force: true });
  }
}

async function dragWithEveryPanelOpen(app: StartedApp): Promise<Row> {
  const { evaluate } = pageOf(app);
  await evaluate(`for (const button of document.querySelectorAll('[aria-expanded=false]')) {
    if (${JSON.stringify(SECTIONS)}.includes(button.textContent.trim())) button.click();
  }`);
  return {
    what: 'drag with every panel open: input to paint',
    unit: 'ms',
    values: await dragExposure(app),
    goal: { at: 'p95', value: 20 },
  };
}

/** From the click on a photo of the strip to the end of the first paint that shows it. */
async function switchPhotos(app: StartedApp): Promise<Row[]> {
  const { evaluate } = pageOf(app);
  await evaluate(`{
    const context = CanvasRenderingContext2D.prototype;
    const { putImageData } = context;
    context.putImageData = function (...args) {
      putImageData.apply(this, args);
      if (this.canvas.ariaLabel !== '效果图') return;
      const at = performance.now();
      const [grey] = this.getImageData(10, 10, 1, 1).data;
      window.painted?.(grey, at);
    };
  }`);
  const open = (index: number) =>
    evaluate<number>(`new Promise((resolve) => {
      const start = performance.now();
      window.painted = (grey, at) => Math.abs(grey - ${greyOf(index)}) < 8 && resolve(at - start);
      document.querySelectorAll('[role=option]')[${index}].click();
    })`);

  const fresh: number[] = [];
  for (let index = 1; index < PICTURES; index++) {
    fresh.push(await open(index));
    await rest(1500);
  }
  const remembered: number[] = [];
  for (let round = 0; round < 20; round++) {
    remembered.push(await open(8 + (round % 4)));
    await rest(700);
  }
  return [
    { what: 'strip click: new JPEG, 24 MP', unit: 'ms', values: fresh, goal: { at: 'p95', value: 300 } },
    { what: 'strip click: remembered frame', unit: 'ms', values: remembered, goal: { at: 'p95', value: 50 } },
  ];
}

/** The time between frames while the wheel runs along the strip. */
async function scrollStrip(app: StartedApp, count: number): Promise<Row> {
  const values = await pageOf(app).evaluate<number[]>(`(async () => {
    const strip = document.querySelector('[role=listbox][aria-label="照片"]');
    const frames = [];
    let last = await new Promise(requestAnimationFrame);
    for (let frame = 0; frame < 240; frame++) {
      const deltaY = frame < 120 ? 60 : -60;
      strip.dispatchEvent(new WheelEvent('wheel', { deltaY, bubbles: true, cancelable: true }));
      const now = await new Promise(requestAnimationFrame);
      frames.push(now - last);
      last = now;
    }
    return frames;
  })()`);
  return {
    what: `strip of ${count} photos: time between frames`,
    unit: 'ms',
    values,
    goal: { at: 'p95', value: 17 },
  };
}
