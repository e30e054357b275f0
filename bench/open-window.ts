import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { openApp } from './open-app';
import { photograph } from './photograph';

const MOVE_MS = 1000 / 60;
/** For what has to show in the page. */
const PATIENCE_MS = 120_000;

export type Window = Awaited<ReturnType<typeof openWindow>>;

/** The real window with photos on its retouch page: one of 24 megapixels, or those that `shoot` makes. */
export async function openWindow(shoot = takeOnePhoto) {
  const app = await openApp();
  const { evaluate } = app;

  /** Runs the function's body in the page, frame by frame, until it answers something. */
  const until = <T>(body: string) =>
    evaluate<T>(`(async () => {
      const ask = () => {${body}};
      const end = performance.now() + ${PATIENCE_MS};
      while (performance.now() < end) {
        const answer = ask();
        if (answer) return answer;
        await new Promise(requestAnimationFrame);
      }
      throw new Error('The page never came to this: ' + ask);
    })()`);

  /** Waits for the element and answers its place. */
  const find = (selector: string) =>
    until<{ x: number; y: number; width: number; height: number }>(`
      const { x, y, width, height } =
        document.querySelector(${JSON.stringify(selector)})?.getBoundingClientRect() ?? {};
      return width > 0 && { x, y, width, height };`);

  const folder = join(app.dataDir, 'photos');
  await mkdir(folder);
  const photos = await shoot(folder);
  app.desktop.openFiles = () => photos;
  await until(`
    const button = [...document.querySelectorAll('button')].find((b) => b.textContent.includes('打开照片'));
    button?.click();
    return Boolean(button);`);

  /** Of the tone section, which is opened for it. */
  async function findSlider(label: string) {
    await until(`
      const heads = [...document.querySelectorAll('[aria-expanded]')];
      const tone = heads.find((button) => button.textContent.trim() === '影调');
      if (tone?.ariaExpanded === 'false') tone.click();
      // While the import's dialog closes, it still takes each press.
      return tone?.ariaExpanded === 'true' && getComputedStyle(document.body).pointerEvents !== 'none';`);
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
    dataDir: app.dataDir,
    /** Of the main process. */
    pid: app.process.pid!,
    /** Where the photos are. */
    folder,
    evaluate,
    until,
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
    /** Of so many layout pixels, each shown by `density` of its own along a side. */
    takeScreen: (width: number, height: number, density: number) =>
      app.cdp('Emulation.setDeviceMetricsOverride', {
        width,
        height,
        deviceScaleFactor: density,
        mobile: false,
      }),
    /** Into the focused field. */
    type: (text: string) => app.cdp('Input.insertText', { text }),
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
