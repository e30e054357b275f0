import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import sharp from 'sharp';
import { startApp } from '../tests/support/app';
import type { Benchmark } from './measure';

const MOVES = 300;
const MOVE_MS = 1000 / 60;

/** From the pointer's event to the end of the canvas paint that answers it, in the real window. */
export const liveLoop: Benchmark = {
  name: 'live-loop',
  async measure() {
    const app = await startApp({ signedIn: true });
    const evaluate = async <T>(expression: string) => {
      const { result, exceptionDetails } = await app.cdp<{
        result: { value: T };
        exceptionDetails?: { text: string };
      }>('Runtime.evaluate', { expression, awaitPromise: true, returnByValue: true, userGesture: true });
      if (exceptionDetails) throw new Error(exceptionDetails.text);
      return result.value;
    };
    try {
      const photo = join(app.dataDir, 'photos', 'a.jpg');
      await mkdir(join(app.dataDir, 'photos'));
      await photograph(6000, 4000).jpeg({ quality: 92 }).toFile(photo);
      app.desktop.openFiles = () => [photo];

      await evaluate(
        `[...document.querySelectorAll('button')].find((b) => b.textContent.includes('打开照片')).click()`,
      );
      const slider = await evaluate<{ x: number; y: number; width: number }>(`(async () => {
        for (;;) {
          const tone = [...document.querySelectorAll('[aria-expanded=false]')];
          tone.find((button) => button.textContent.trim() === '影调')?.click();
          const slider = document.querySelector('[role=slider][aria-label^="曝光"]:not([aria-disabled=true])');
          if (slider) {
            const { x, y, width, height } = slider.getBoundingClientRect();
            return { x, y: y + height / 2, width };
          }
          await new Promise(requestAnimationFrame);
        }
      })()`);
      await evaluate(`(() => {
        window.moves = [];
        window.times = [];
        const note = (event) => window.moves.push({ at: event.timeStamp, seen: performance.now() });
        addEventListener('pointermove', note, true);
        addEventListener('pointerrawupdate', note, true);
        new PerformanceObserver((list) => {
          for (const { startTime, duration } of list.getEntriesByName('input-to-paint')) {
            const move = window.moves.findLast(({ seen }) => seen <= startTime + 0.01);
            if (move) window.times.push(startTime + duration - move.at);
          }
        }).observe({ type: 'measure' });
      })()`);

      const mouse = (type: string, x: number) =>
        app.cdp('Input.dispatchMouseEvent', {
          type,
          x: slider.x + x * slider.width,
          y: slider.y,
          button: 'left',
          buttons: type === 'mouseReleased' ? 0 : 1,
          clickCount: 1,
        });
      await mouse('mousePressed', 0.5);
      const start = performance.now();
      for (let move = 0; move < MOVES; move++) {
        const wait = start + move * MOVE_MS - performance.now();
        if (wait > 0) await new Promise((resolve) => setTimeout(resolve, wait));
        await mouse('mouseMoved', 0.5 + 0.4 * Math.sin(move / 20));
      }
      await mouse('mouseReleased', 0.5);
      await new Promise((resolve) => setTimeout(resolve, 200));
      const values = await evaluate<number[]>('window.times');
      return [{ what: 'drag: input to paint', unit: 'ms', values, goal: { at: 'p95', value: 17 } }];
    } finally {
      await app.quit();
      await rm(app.dataDir, { recursive: true, force: true });
    }
  },
};

/** A picture with the detail of a photograph, so that encoders and decoders work as hard as on one. */
export function photograph(width: number, height: number) {
  return sharp({
    create: {
      width: width / 8,
      height: height / 8,
      channels: 3,
      background: '#000',
      noise: { type: 'gaussian', mean: 128, sigma: 40 },
    },
  })
    .blur(1.5)
    .resize(width, height, { kernel: 'cubic' });
}
