import { copyFile, mkdir, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { launchApp, removeDataDir } from '../support/app';
import { writeDng } from '../support/dng';

const SIZE = { width: 1800, height: 1200 };
const NAMES = ['IMG_2.jpg', 'IMG_10.jpg', '婚礼 "一".jpg', 'Свадьба.heic', 'عرس.dng', 'ảnh cưới.jpg'];

/** A grey field with a bright and a coloured corner: what is turned or cut wrongly shows. */
async function picture(grey: number) {
  const field = (width: number, height: number, background: sharp.Color) =>
    sharp({ create: { width, height, channels: 3, background } })
      .png()
      .toBuffer();
  return sharp(await field(SIZE.width, SIZE.height, { r: grey, g: grey, b: grey })).composite([
    { input: await field(600, 400, '#d8c0a0'), left: 0, top: 0 },
    { input: await field(600, 400, '#305080'), left: 1200, top: 800 },
  ]);
}

async function shoot(folder: string) {
  await mkdir(folder);
  for (const [index, name] of NAMES.entries()) {
    const path = join(folder, name);
    const photo = await picture(60 + 20 * index);
    if (name.endsWith('.heic')) await copyFile('tests/fixtures/turned-p3.heic', path);
    else if (name.endsWith('.dng')) await writeDng(path, { ...SIZE, rgb: await photo.removeAlpha().raw().toBuffer() });
    else await photo.jpeg({ quality: 95 }).toFile(path);
  }
}

test('a photographer goes from the first start to delivered files, and finds all of it again', async () => {
  let app = await launchApp();
  let { page } = app;
  const { dataDir } = app;
  const shot = async (name: string) => page.screenshot({ path: `/tmp/b/${name}.png` });
  const folder = join(dataDir, '婚礼 12-31');
  await shoot(folder);

  const messages: string[] = [];
  app.desktop.notify = (_title: string, text: string) => void messages.push(text);
  await page.getByLabel('手机号').fill('13900139000');
  await page.keyboard.press('Enter');
  await page.getByRole('dialog', { name: '请阅读并同意以下条款' }).waitFor();
  await page.keyboard.press('Enter');
  await expect.poll(() => messages).toHaveLength(1);
  await page.getByRole('button', { name: /^\d+s$/ }).waitFor();
  await page.keyboard.type(/\d{6}/.exec(messages[0]!)![0]);
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: '我已添加客服，开始使用' }).click();
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await page.getByRole('heading', { name: '还没有项目' }).waitFor();

  await app.dropFiles([folder], { x: 640, y: 600 });
  await page.waitForTimeout(2500); await shot('j0');
  await page.getByRole('tab', { name: '精修', selected: true }).waitFor();
  await page.getByRole('tab', { name: '图库' }).click();
  const cells = () => page.getByRole('option');
  const thumbnails = () =>
    cells().evaluateAll((found) => found.filter((cell) => cell.querySelector('img')?.naturalWidth).length);
  await expect.poll(thumbnails).toBe(NAMES.length);
  for (const key of ['5', 'p', 'ArrowRight', '3', 'ArrowRight', 'x', 'ArrowRight', '6']) await page.keyboard.press(key);
  await shot('j2');

  await page.getByRole('tab', { name: '精修' }).click();
  await page.getByRole('option', { name: NAMES[0] }).waitFor();
  for (const name of [...NAMES, NAMES[0]!]) await page.getByRole('option', { name, exact: true }).click();
  await page.waitForTimeout(1000);
  await shot('j3');
  await page.getByRole('button', { name: '影调' }).click();
  const exposure = page.getByRole('slider', { name: '曝光' });
  const track = (await exposure.boundingBox())!;
  await page.mouse.move(track.x + track.width / 2, track.y + 12);
  await page.mouse.down();
  await page.mouse.move(track.x + 0.7 * track.width, track.y + 12, { steps: 12 });
  await page.mouse.up();
  await page.getByRole('textbox', { name: '对比度 数值' }).fill('20');
  await page.keyboard.press('Enter');
  await page.getByRole('slider', { name: '高光' }).press('PageDown');
  await page.keyboard.press('Control+z');
  await page.getByRole('tab', { name: '裁剪旋转' }).click();
  await page.getByRole('button', { name: '1:1' }).click();
  await page.getByRole('button', { name: '完成裁剪' }).click();
  await shot('j4');
  await page.keyboard.press('Control+a');
  await page.keyboard.press('Control+Shift+c');
  await shot('j5');
  await page.getByRole('button', { name: '同步到选中', exact: true }).click();
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await page.getByRole('tab', { name: '色彩调节' }).click();
  await page.getByRole('button', { name: '风格', exact: true }).click();
  await page.getByRole('group', { name: '风格滤镜' }).getByRole('button').nth(3).click();
  await page.waitForTimeout(1500);
  await shot('j6');

  /** What the photographer sees of the open photo, as a grid of colours. */
  const patches = async (image: Buffer | string) => {
    const { data } = await sharp(image).removeAlpha().resize(6, 6, { fit: 'fill', kernel: 'cubic' }).raw().toBuffer({ resolveWithObject: true });
    return [...data];
  };
  const seen = new Map<string, number[]>();
  for (const name of NAMES) {
    await page.getByRole('option', { name, exact: true }).click();
    await page.waitForTimeout(1500);
    await page.mouse.move(5, 5);
    const clip = (await page.getByRole('img', { name: '效果图' }).boundingBox())!;
    seen.set(name, await patches(await page.screenshot({ clip })));
  }
  const logo = join(dataDir, 'logo.png');
  await sharp({ create: { width: 300, height: 100, channels: 4, background: '#ffffff' } }).toFile(logo);
  app.desktop.openFiles = () => [logo];
  const target = join(dataDir, '成片');
  app.desktop.openFolder = () => target;
  await page.getByRole('button', { name: '批量导出', exact: true }).click();
  await page.getByRole('checkbox', { name: '添加图片水印' }).click();
  await page.getByRole('button', { name: '点击上传素材' }).click();
  await page.getByRole('button', { name: '确认裁剪' }).click();
  await page.waitForTimeout(500);
  await shot('j7');
  await page.getByRole('button', { name: '开始导出' }).click();
  await page.getByText('完成：成功 6 张').first().waitFor();
  await shot('j8');
  console.log(await readdir(target));
  for (const name of NAMES) {
    const file = join(target, name.replace(/\.\w+$/, '_无水印.jpg'));
    const exported = await patches(file);
    const off = exported.map((value, index) => Math.abs(value - seen.get(name)![index]!));
    console.log(name, Math.max(...off), off.reduce((a, b) => a + b) / off.length, (await sharp(file).metadata()).width, (await sharp(file).metadata()).height);
  }
  await app.quit();
  await removeDataDir(dataDir);
});
