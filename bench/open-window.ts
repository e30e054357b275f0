import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { openApp } from './open-app';
import { photograph } from './photograph';

const MOVE_MS = 1000 / 60;

export type Window = Awaited<ReturnType<typeof openWindow>>;

/** The real window with photos on its retouch page: one of 24 megapixels, or those that `shoot` makes. */
export async function openWindow(shoot = takeOnePhoto) {
  const app = await openApp();
  const { evaluate } = app;

  /** Waits for the element and answers its place. */
  const find = (selector: string) =>
    evaluate<{ x: number; y: number; width: number; height: number }>(`(async () => {
      for (;;) {
        const element = document.querySelector(${JSON.stringify(selector)});
        if (element) {
          const { x, y, width, height } = element.getBoundingClientRect();
          if (width > 0) return { x, y, width, height };
        }
        await new Promise(requestAnimationFrame);
      }
    })()`);

  const folder = join(app.dataDir, 'photos');
  await mkdir(folder);
  const photos = await shoot(folder);
  app.desktop.openFiles = () => photos;
  await evaluate(`(async () => {
    for (;;) {
      const button = [...document.querySelectorAll('button')].find((b) => b.textContent.includes('打开照片'));
      if (button) return button.click();
      await new Promise(requestAnimationFrame);
    }
  })()`);

  /** Of the tone section, which is opened for it. */
  async function findSlider(label: string) {
    await evaluate(`(async () => {
      for (;;) {
        const heads = [...document.querySelectorAll('[aria-expanded]')];
        const tone = heads.find((button) => button.textContent.trim() === '影调');
        if (tone?.ariaExpanded === 'false') tone.click();
        if (tone?.ariaExpanded === 'true') return;
        await new Promise(requestAnimationFrame);
      }
    })()`);
    return find(`[role=slider][aria-label^="${label}"]:not([aria-disabled=true])`);
  }

  /** The times between the frames that the window draws meanwhile. */
  async function measureFrames(act: () => Promise<unknown>) {
    await evaluate(`(() => {
      window.frames = [];
      let last = 0;
      requestAnimationFrame(function tick(now) {
        if (last) window.frames.push(now - last);
        last = now;
        window.nextTick = requestAnimationFrame(tick);
      });
    })()`);
    await act();
    return evaluate<number[]>('cancelAnimationFrame(window.nextTick), window.frames');
  }

  return {
    evaluate,
    find,
    findSlider,
    measureFrames,
    mouse: (type: string, x: number, y: number, more?: object) =>
      app.cdp('Input.dispatchMouseEvent', {
        type,
        x,
        y,
        button: 'left',
        buttons: type === 'mousePressed' || type === 'mouseMoved' ? 1 : 0,
        clickCount: 1,
        ...more,
      }),
    close: app.close,
  };
}

async function takeOnePhoto(folder: string): Promise<string[]> {
  const photo = join(folder, 'a.jpg');
  await photograph(6000, 4000).jpeg({ quality: 92 }).toFile(photo);
  return [photo];
}

/** As often as a hand's movement reaches the page. */
export async function atPointerPace(times: number, act: (time: number) => Promise<unknown>) {
  const start = performance.now();
  for (let time = 0; time < times; time++) {
    const wait = start + time * MOVE_MS - performance.now();
    if (wait > 0) await new Promise((resolve) => setTimeout(resolve, wait));
    await act(time);
  }
}
