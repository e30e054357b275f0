/*
 * Measures how soon the next photo of an album shows after the key that finishes one, and how a
 * slider behaves while 500 photos go up. Each large picture has its own grey, by which
 * `timeToPaint` is told what to wait for. Export and upload are wrapped in the page so that their
 * own time can be taken off. The wrappers must be in place before the first key, and the album
 * filled before it is opened.
 */
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { fillAlbum } from './album';
import { dragExposure } from './drag';
import { takePicture, timeToPaint } from './film-strip';
import { medianRow, p95Row, type Benchmark } from './measure';
import { openWindow, type Window } from './open-window';
import { photograph } from './photograph';

const PICTURES = 10;
/** These only have to be there. */
const OTHERS = 490;

/**
 * Gives 20, 40 and so on up to 200 for the ten pictures, far enough apart to tell one from the
 * next.
 */
const greyOf = (index: number) => 20 + 20 * index;

/** The photos of an album are retouched one after the other, and sent back. */
export const delivery: Benchmark = {
  name: 'delivery',
  title: 'Album: finished photos go back',
  async measure() {
    const window = await openWindow();
    try {
      const { dataDir, evaluate } = window;
      const large = await photograph(6000, 4000).png({ compressionLevel: 0 }).toBuffer();
      const pictures = Array.from({ length: PICTURES }, (_, index) => join(dataDir, `${index}.jpg`));
      for (const [index, path] of pictures.entries()) await takePicture(large, greyOf(index), path);
      const small = join(dataDir, 'small.jpg');
      await photograph(1200, 800).jpeg().toFile(small);
      // The large ones go first, so that they head the queue in the order of their greys.
      const albumId = await fillAlbum(dataDir, [...pictures, ...Array<string>(OTHERS).fill(small)]);
      await openAlbum(window);

      // Adds the time of both calls to `window.itself`, also when one fails. The sum has no value
      // until a step sets it to 0, right before its key.
      await evaluate(`for (const [group, name] of [['editor', 'exportImage'], ['cloudLink', 'upload']]) {
        const call = api[group][name];
        api[group][name] = async (...args) => {
          const start = performance.now();
          try { return await call(...args); } finally { window.itself += performance.now() - start; }
        };
      }`);
      const steps = [];
      // Starts at 1 because picture 0 is open already; ten pictures make nine steps.
      for (let next = 1; next < PICTURES; next++) {
        await pause(2000);
        const took = await timeToPaint(
          window,
          greyOf(next),
          `window.itself = 0;
           dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', ctrlKey: true }));`,
        );
        // If the picture came after 900 ms and the two calls took 830 of them, 70 remain.
        steps.push(took - (await evaluate<number>('window.itself')));
      }

      // Not awaited yet, so the slider is dragged during the upload. One file goes up 500 times
      // under different names, from 1_IMG_0.jpg on.
      const sent = evaluate<number>(`(async () => {
        const { token } = JSON.parse(localStorage.getItem('orvane.auth.v1'));
        const jobs = Array.from({ length: 500 }, (_, index) => ({
          localPath: ${JSON.stringify(pictures[0])},
          originalFileName: (index + 1) + '_IMG_' + index + '.jpg',
        }));
        return (await api.cloudLink.upload(token, ${albumId}, jobs)).data.succeeded;
      })()`);
      const drags = await dragExposure(window);
      // With fewer, the slider would have been measured under less load than its row claims.
      if ((await sent) !== 500) throw new Error('not all photos went up');
      return [
        medianRow('key to the next photo, beside export and upload', steps, 100),
        p95Row('a slider while 500 go up, input to paint', drags, 20),
      ];
    } finally {
      await window.close();
    }
  },
};

/** Its whole queue waits on the retouch page. */
async function openAlbum({ until }: Window) {
  // Tries again until an element with exactly this text is there, since each page appears some
  // time after the click before.
  const click = (selector: string, text: string) =>
    until(`
      const found = [...document.querySelectorAll('${selector}')].find((e) => e.textContent.trim() === '${text}');
      found?.click();
      return Boolean(found);`);
  await until(`
    const back = document.querySelector('[aria-label="返回主页面"]');
    back?.click();
    return Boolean(back);`);
  await click('button', '云空间');
  await click('button', '测速');
  await click('button', '开始精修');
  // Waits until the bar counts all 10 + 490 = 500 photos, then opens the first. While there is no
  // bar the value is undefined and the wait goes on.
  await until(`
    const isWhole = document.querySelector('.task-bar')?.textContent.includes('/ ${PICTURES + OTHERS} 张');
    if (isWhole) document.querySelector('[role=option]').click();
    return isWhole;`);
}
