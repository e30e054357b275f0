import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { endApp, launchApp, type LaunchedApp } from '../support/app';
import { writeDng } from '../support/dng';
import { launchWithPhotos } from '../support/photos';

const SIZE = { width: 1200, height: 800 };

let app: LaunchedApp;
let page: Page;

beforeAll(async () => {
  // The camera's own picture is darker than what its sensor saw.
  const grey = (value: number) =>
    sharp({ create: { ...SIZE, channels: 3, background: { r: value, g: value, b: value } } });
  const preview = { ...SIZE, jpeg: await grey(60).jpeg().toBuffer() };
  const rgb = await grey(128).raw().toBuffer();
  app = await launchWithPhotos(['a.dng', 'b.dng'], (path) => writeDng(path, { ...SIZE, rgb }, { preview }));
  page = app.page;
  await page.getByRole('button', { name: '色彩', exact: true }).click();
});

afterAll(() => endApp(app));

/** The brightness, and how much more red than blue there is. */
const shown = () =>
  page.evaluate(() => {
    const canvas = document.querySelector<HTMLCanvasElement>('[aria-label="效果图"] canvas');
    if (!canvas) return { light: 0, warmth: 0 };
    const { width, height } = canvas;
    const [r, g, b] = canvas.getContext('2d')!.getImageData(width / 2, height / 2, 1, 1).data;
    return { light: g, warmth: r - b };
  });
const light = async () => (await shown()).light;
const warmth = async () => (await shown()).warmth;
const cell = (name: string) => page.getByRole('option', { name: `${name}.dng` });
const chosen = (name: string) => page.getByRole('button', { name, exact: true }).getAttribute('aria-pressed');

test('a RAW file is developed with its white balance, which steps back, travels and lasts', async () => {
  await expect.poll(light).toBe(60);
  await page.getByRole('button', { name: 'RAW 显影', exact: true }).click();
  await expect.poll(light).toBeGreaterThan(90);
  expect(Math.abs(await warmth())).toBeLessThan(4);

  const temperature = page.getByRole('slider', { name: '色温' });
  for (let press = 0; press < 4; press++) await temperature.press('PageUp');
  await expect.poll(warmth).toBeGreaterThan(20);
  // Small frames follow the keys first, and a busy machine takes its time to develop the photo.
  let warm = await warmth();
  for (let same = 0; same < 4; same++) {
    await page.waitForTimeout(1000);
    const now = await warmth();
    if (now !== warm) same = -1;
    warm = now;
  }
  await page.keyboard.press('Control+z');
  await expect.poll(warmth).toBeLessThan(warm - 4);
  await page.keyboard.press('Control+y');
  await expect.poll(warmth).toBe(warm);

  await page.keyboard.press('Control+c');
  await cell('b').click();
  await expect.poll(light).toBe(60);
  await page.keyboard.press('Control+v');
  await expect.poll(warmth).toBe(warm);
  expect(await chosen('RAW 显影')).toBe('true');

  await app.quit();
  app = await launchApp({ dataDir: app.dataDir });
  page = app.page;
  await page.getByRole('button', { name: 'a', exact: true }).click();
  await cell('b').click();
  await expect.poll(warmth).toBe(warm);
  expect(await chosen('RAW 显影')).toBe('true');
});
