import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import type { Sharp } from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { endApp, launchApp, type LaunchedApp } from '../support/app';
import { drawPortrait } from '../support/portrait';

let app: LaunchedApp;
let page: Page;

beforeAll(async () => {
  app = await launchApp({ signedIn: true });
  page = app.page;
  const folder = join(app.dataDir, '婚礼');
  await mkdir(folder);
  const frames: Record<string, [time: string, picture: Sharp]> = {
    blink: ['12:00:00', drawPortrait({ asleep: true })],
    soft: ['12:00:01', drawPortrait({ x: 905 }).blur(6)],
    sharp: ['12:00:02', drawPortrait({ y: 424 })],
    later: ['15:00:00', drawPortrait({ x: 500 })],
  };
  for (const [name, [time, picture]] of Object.entries(frames)) {
    await picture
      .withExif({ IFD2: { DateTimeOriginal: `2026:06:01 ${time}` } })
      .jpeg({ quality: 95 })
      .toFile(join(folder, `${name}.jpg`));
  }
  app.desktop.openFolder = () => folder;
  await page.getByText('新建项目').first().click();
  await page.getByRole('tab', { name: '图库' }).click();
});

afterAll(() => endApp(app));

const marksOf = (name: string) =>
  page.getByRole('option', { name: `${name}.jpg` }).getAttribute('aria-description');
const bucket = (name: string) => page.getByRole('group', { name: '结果' }).getByRole('button', { name });
const press = (name: string) => page.getByRole('button', { name, exact: true }).click();

test('of a burst, the sharp frame with open eyes is on top, and marks are written and undone', async () => {
  await page.getByRole('tab', { name: 'AI挑图' }).click();
  await press('开始分析');
  await page.getByText('分析完成 · 4/4').waitFor({ timeout: 120_000 });
  await expect.poll(() => bucket('AI精选').textContent()).toContain('1');

  await page.getByLabel('精选上限').fill('2');
  await press('开始分析');
  await expect.poll(() => bucket('AI精选').textContent()).toContain('2');
  const best = page.locator('.bursts li').first();
  expect(await best.getByRole('img').getAttribute('alt')).toBe('sharp.jpg');
  await bucket('闭眼').click();
  await expect.poll(() => page.getByRole('listbox').getByRole('option').count()).toBe(1);
  await expect.poll(() => marksOf('blink')).toBeNull();
  await bucket('闭眼').click();

  await press('写入标记');
  await page.getByText('已写入 4 张标记（未删除任何文件）').waitFor();
  expect(await Promise.all(['sharp', 'later', 'blink', 'soft'].map(marksOf))).toEqual([
    expect.stringMatching(/星，精选/),
    expect.stringMatching(/星，精选/),
    '排除',
    '排除',
  ]);
  await press('撤销写标');
  await expect.poll(() => marksOf('blink')).toBeNull();

  await page.locator('.bursts li').nth(1).getByRole('button', { name: '选它' }).click();
  await page.getByText('偏好样本 1').waitFor();
  await press('开始分析');
  await page.getByText('缓存 4/4').waitFor();
});

test('the gallery shows the frame that is chosen in the comparison', async () => {
  await page.setViewportSize({ width: 1000, height: 480 });
  await page.getByRole('slider', { name: '缩略图大小' }).press('End');
  const frame = page.getByRole('option', { name: 'soft.jpg' });
  const isWhole = async () => {
    const box = await frame.boundingBox();
    return box !== null && box.y > 0 && box.y + box.height <= 480;
  };
  await page.getByRole('option', { name: 'blink.jpg' }).click();
  expect(await isWhole()).toBe(false);
  await page.locator('.bursts').getByRole('img', { name: 'soft.jpg' }).click();
  await expect.poll(isWhole).toBe(true);
});
