/*
 * Times two things in a real window: the frames while the wheel runs along the strip, and a click
 * on a photo up to the paint that shows it. withPhotos fills a folder, opens the window on it,
 * waits for the strip and the canvas, and closes the window even after an error. A click's paint
 * is recognised by the picture itself: takePicture puts a grey square into its corner, and
 * timeToPaint reads that grey back from the canvas. Scrolling is measured with 50 and with 5000
 * photos, clicks with 50.
 */
import { link } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import sharp from 'sharp';
import { p95Row, type Benchmark, type Row } from './measure';
import { openWindow, type Window } from './open-window';
import { photograph } from './photograph';

/** How many photos have a picture of their own; the others only have to be there. */
const PICTURES = 12;

/** Under the hand, in the real window. */
export const filmStrip: Benchmark = {
  name: 'film-strip',
  title: 'Film strip',
  async measure() {
    const few = await withPhotos(50, async (window) => [
      await scrollStrip(window, 50),
      ...(await switchPhotos(window)),
    ]);
    const many = await withPhotos(5000, async (window) => [await scrollStrip(window, 5000)]);
    return [...few, ...many];
  },
};

/** Each picture has its own grey in its corner. */
const greyOf = (index: number) => 20 * index;

async function withPhotos(count: number, measure: (window: Window) => Promise<Row[]>): Promise<Row[]> {
  const window = await openWindow(async (folder) => {
    // Starting at 10,000 gives all names five digits, so sorting by name keeps the order of the
    // indexes.
    const paths = Array.from({ length: count }, (_, index) => join(folder, `${10_000 + index}.jpg`));
    // Rendered once and kept without loss or compression, so the twelve variants only have to
    // decode it, add a corner and encode.
    const picture = await photograph(6000, 4000).png({ compressionLevel: 0 }).toBuffer();
    for (const [index, path] of paths.entries()) {
      // Later photos are links to the first twelve in turn, which are written by then: photo 30
      // shares the file of photo 6 and so its grey of 120.
      if (index < PICTURES) await takePicture(picture, greyOf(index), path);
      else await link(paths[index % PICTURES], path);
    }
    return paths;
  });
  try {
    await window.find('[role=option] img');
    await window.find('[aria-label="效果图"] canvas');
    await pause(2000);
    return await measure(window);
  } finally {
    await window.close();
  }
}

export async function takePicture(picture: Buffer, grey: number, path: string) {
  const background = { r: grey, g: grey, b: grey };
  const corner = { create: { width: 800, height: 800, channels: 3 as const, background } };
  await sharp(picture)
    .composite([{ input: corner, left: 0, top: 0 }])
    .jpeg({ quality: 92 })
    .toFile(path);
}

/** From the act to the end of the first paint that shows the picture with that grey. */
export function timeToPaint({ evaluate }: Window, grey: number, act: string): Promise<number> {
  // The original putImageData is kept once on window, so a later call replaces the former wrapper
  // instead of wrapping it again. The time is taken before the pixel is read back, which would add
  // to it. Greys lie 20 apart and the tolerance is below 8: photo 3, with grey 60, is recognised
  // from 53 to 67, and late paints of its neighbours are passed over.
  return evaluate<number>(`new Promise((resolve, reject) => {
    const context = CanvasRenderingContext2D.prototype;
    window.putImageData ??= context.putImageData;
    context.putImageData = function (...args) {
      window.putImageData.apply(this, args);
      const at = performance.now();
      if (!this.canvas.closest('[aria-label="效果图"]')) return;
      const [shown] = this.getImageData(10, 10, 1, 1).data;
      if (Math.abs(shown - ${grey}) < 8) resolve(at - start);
    };
    setTimeout(() => reject(new Error('The photo was not painted')), 120_000);
    const start = performance.now();
    ${act}
  })`);
}

/** Clicks on photos of the strip. */
async function switchPhotos(window: Window): Promise<Row[]> {
  const open = (index: number) =>
    timeToPaint(window, greyOf(index), `document.querySelectorAll('[role=option]')[${index}].click();`);

  const fresh: number[] = [];
  // Photos 1 to 11 are each clicked for the first time here.
  for (let index = 1; index < PICTURES; index++) {
    fresh.push(await open(index));
    await pause(1500);
  }
  const remembered: number[] = [];
  for (let round = 0; round < 20; round++) {
    // Goes round photos 8 to 11, all opened above. Each click changes the photo, also the first
    // one, which comes after 11; on the same photo the awaited grey would be there already.
    remembered.push(await open(8 + (round % 4)));
    await pause(700);
  }
  return [
    p95Row('click: new JPEG of 24 megapixels', fresh, 300),
    p95Row('click: remembered frame', remembered, 50),
  ];
}

/** The time between frames while the wheel runs along the strip. */
async function scrollStrip({ evaluate }: Window, count: number): Promise<Row> {
  // One wheel event per frame, 120 down and 120 back, so 7200 pixels each way.
  const values = await evaluate<number[]>(`(async () => {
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
  // A frame at 60 Hz takes 16.7 ms, so a goal of 17 means that 95 of 100 frames come on time.
  return p95Row(`scrolling ${count} photos: time between frames`, values, 17);
}
