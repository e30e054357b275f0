import { spawnSync } from 'node:child_process';
import { cpSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { launchApp, removeDataDir } from '../support/app';

test('a photo is opened, and its frame follows the exposure slider', async () => {
  const app = await launchApp({ signedIn: true });
  const { page, dataDir } = app;
  const photo = join(dataDir, '婚礼 "1".jpg');
  await sharp({ create: { width: 900, height: 600, channels: 3, background: '#606060' } })
    .jpeg()
    .toFile(photo);
  app.desktop.openFiles = () => [photo];
  const centre = () =>
    page
      .getByRole('img', { name: '效果图' })
      .locator('canvas')
      .evaluate((canvas: HTMLCanvasElement) => {
        const { width, height } = canvas;
        return [width, height, ...canvas.getContext('2d')!.getImageData(width / 2, height / 2, 1, 1).data];
      });

  await page.getByRole('button', { name: '打开照片' }).first().click();
  await page.getByRole('button', { name: '影调' }).click();
  const slider = page.getByRole('slider', { name: '曝光' });
  await expect.poll(centre).toEqual([900, 600, 0x60, 0x60, 0x60, 255]);

  const track = (await slider.boundingBox())!;
  const at = (share: number) => [track.x + share * track.width, track.y + track.height / 2] as const;
  await page.mouse.move(...at(0.5));
  await page.mouse.down();
  await page.mouse.move(...at(0.75), { steps: 5 });
  await expect.poll(async () => (await centre())[2]).toBeGreaterThan(0x70);
  await page.mouse.move(...at(0.25), { steps: 5 });
  await expect.poll(async () => (await centre())[2]).toBeLessThan(0x50);
  await page.mouse.up();
  await slider.dblclick();
  await expect.poll(async () => (await centre())[2]).toBe(0x60);

  expect(await app.quit()).toBe(0);
  await removeDataDir(dataDir);
});

test('without a session there is the login page alone, and the AI runtime is there', async () => {
  const app = await launchApp();
  await app.page.getByRole('heading', { name: '验证码登录' }).waitFor();
  expect(await app.page.getByRole('button', { name: '打开照片' }).count()).toBe(0);
  expect(await app.page.evaluate(() => api.editor.aiHealth!())).toMatchObject({ available: true });
  await app.quit();
  await removeDataDir(app.dataDir);
});

test('a main module that fails to load is told, and ends the start with a failure', () => {
  const copy = mkdtempSync(join(tmpdir(), 'pellux-broken-'));
  cpSync('out/main', join(copy, 'out/main'), { recursive: true });
  cpSync('package.json', join(copy, 'package.json'));
  symlinkSync(resolve('node_modules'), join(copy, 'node_modules'));
  writeFileSync(join(copy, 'out/main/chunks/main.js'), 'throw new Error("broken on purpose");');
  const { status, stderr } = spawnSync(process.execPath, ['out/main/index.js'], {
    cwd: copy,
    encoding: 'utf8',
    env: { ...process.env, PATH: '', DISPLAY: '' },
  });
  expect(stderr).toMatch(/^\[boot\] main process failed to start: Error: broken on purpose/);
  expect(status).toBe(1);
  rmSync(copy, { recursive: true });
});
