import { copyFile, mkdir, mkdtemp, readdir, readFile, rename, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, parse } from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import type { PersistedPhotoEdit } from '#shared/photo-edit-types';
import { killChild, launchApp, removeDataDir, type LaunchedApp } from '../support/app';
import { mountDisk } from '../support/disk';
import { writeDng } from '../support/dng';
import { button, cell, closed, offFromFile, pull, slider, thumbnails } from '../support/screen';
import { readLoginCode } from '../support/sign-in';

const SIZE = { width: 1800, height: 1200 };
const NAMES = [
  'IMG_2.jpg',
  'IMG_10.jpg',
  '婚礼 "一".jpg',
  'Свадьба.heic',
  'عرس.dng',
  'ảnh cưới.jpg',
] as const;
type Name = (typeof NAMES)[number];

/** Each photo has a brightness of its own, and no two of its corners are alike. */
function picture(index: number) {
  const light = 30 + 8 * index;
  return sharp(
    Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" width="${SIZE.width}" height="${SIZE.height}">
      <linearGradient id="a"><stop stop-color="hsl(30 30% ${light}%)"/><stop offset="1" stop-color="hsl(220 30% ${light}%)"/></linearGradient>
      <linearGradient id="b" x2="0" y2="1"><stop stop-opacity="0"/><stop offset="1" stop-opacity=".5"/></linearGradient>
      <rect width="100%" height="100%" fill="url(#a)"/><rect width="100%" height="100%" fill="url(#b)"/></svg>`),
  ).removeAlpha();
}

async function shoot(folder: string) {
  await mkdir(folder);
  for (const [index, name] of NAMES.entries()) {
    const path = join(folder, name);
    const photo = picture(index);
    if (name.endsWith('.heic')) await copyFile('tests/fixtures/turned-p3.heic', path);
    else if (name.endsWith('.dng')) await writeDng(path, { ...SIZE, rgb: await photo.raw().toBuffer() });
    else await photo.jpeg({ quality: 95 }).toFile(path);
  }
}

/** By the rule, the last second before a death may be lost. */
const aSecondLater = ({ page }: LaunchedApp) => page.waitForTimeout(1000);

async function signIn(app: LaunchedApp) {
  const { page } = app;
  await page.getByLabel('手机号').fill('13900139000');
  await page.keyboard.press('Enter');
  await page.getByRole('dialog', { name: '请阅读并同意以下条款' }).waitFor();
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: /^\d+s$/ }).waitFor();
  await page.keyboard.type(await readLoginCode(page));
  await page.keyboard.press('Enter');
  await button(app, '我已添加客服，开始使用').click();
  await closed(app);
}

test('a photographer goes from the first start to delivered files, and finds all of it again', async () => {
  let app = await launchApp();
  const { dataDir } = app;
  const folder = join(dataDir, '婚礼 12-31');
  const target = join(dataDir, '成片');
  const logo = join(dataDir, 'logo.png');
  await shoot(folder);
  await sharp({ create: { width: 300, height: 100, channels: 4, background: '#ffffff' } }).toFile(logo);
  const cleanFile = (name: Name) => join(target, `${parse(name).name}_无水印.jpg`);

  await signIn(app);
  await app.dropFiles([folder], { x: 640, y: 600 });
  await app.page.getByRole('tab', { name: '图库' }).click();
  await expect.poll(() => thumbnails(app)).toBe(NAMES.length);
  await cell(app, 'IMG_2.jpg').click();
  for (const key of ['5', 'p', 'ArrowRight', '3', '6']) await app.page.keyboard.press(key);
  const marks = () =>
    Promise.all(['IMG_2.jpg', 'IMG_10.jpg'].map((name) => cell(app, name).getAttribute('aria-description')));
  const marked = await marks();
  expect(marked).toEqual(['5 星，精选', '3 星，红色']);

  // A quick hand looks through all of them and comes back to the first.
  await app.page.getByRole('tab', { name: '精修' }).click();
  for (const name of [...NAMES, NAMES[0]]) await cell(app, name).click();
  await button(app, '影调').click();
  await pull(app, '曝光', 0.6);
  await app.page.mouse.up();
  await slider(app, '对比度').press('PageUp');
  await slider(app, '高光').press('PageDown');
  await app.page.keyboard.press('Control+z');
  const edit = () =>
    Promise.all(['曝光', '对比度', '高光'].map((name) => slider(app, name).getAttribute('aria-valuenow')));
  await expect.poll(edit).toEqual(['0.2', '0.1', '0']);

  await button(app, '风格').click();
  await app.page.getByRole('group', { name: '风格滤镜' }).getByRole('button').nth(3).click();
  await app.page.keyboard.press('Control+a');
  await app.page.keyboard.press('Control+Shift+c');
  await app.page.getByRole('dialog').getByRole('button', { name: '同步到选中' }).click();
  await closed(app);
  await app.page.getByRole('tab', { name: '裁剪旋转' }).click();
  await button(app, '3:4').click();
  await button(app, '完成裁剪').click();

  app.desktop.openFiles = () => [logo];
  app.desktop.openFolder = () => target;
  await button(app, '批量导出').click();
  await app.page.getByRole('checkbox', { name: '添加图片水印' }).click();
  await app.page.getByRole('button', { name: '点击上传素材' }).click();
  await button(app, '确认裁剪').click();
  await button(app, '开始导出').click();
  await app.page.getByText(`完成：成功 ${NAMES.length} 张`).first().waitFor();
  expect(await app.quit()).toBe(0);

  app = await launchApp({ dataDir });
  await button(app, '婚礼 12-31').click();
  await app.page.getByRole('tab', { name: '图库' }).click();
  expect(await marks()).toEqual(marked);
  await app.page.getByRole('tab', { name: '精修' }).click();
  await app.page.getByRole('button', { name: '影调' }).click();
  for (const name of NAMES) {
    await cell(app, name).click();
    await expect.poll(edit, { message: name }).toEqual(['0.2', '0.1', '0']);
    await expect.poll(() => offFromFile(app, cleanFile(name)), { message: name }).toBeLessThan(6);
  }
  const { width, height } = await sharp(cleanFile('IMG_2.jpg')).metadata();
  expect(width / height).toBeCloseTo(3 / 4, 2);
  await app.quit();
  await removeDataDir(dataDir);
});

test('whatever dies on the way, all that was done a second before is there', async () => {
  let app = await launchApp({ signedIn: true });
  const { dataDir } = app;
  const folder = join(dataDir, '婚礼');
  await shoot(folder);
  const told: string[] = [];
  const listen = () => (app.desktop.notify = (_title: string, text: string) => told.push(text));
  listen();

  const showTone = () => app.page.getByRole('button', { name: '影调' }).click();
  const openPhoto = async () => {
    await cell(app, 'IMG_2.jpg').click();
    await showTone();
  };
  const killBrowser = async () => {
    const nextPage = app.nextPage();
    killChild(app, 'remote-debugging-pipe');
    app = { ...app, page: await nextPage };
  };
  await button(app, '打开照片').first().waitFor();
  await app.dropFiles([folder], { x: 640, y: 600 });
  await openPhoto();

  const deaths = {
    async 曝光() {
      killChild(app, 'decode-preview-worker');
      await cell(app, 'IMG_10.jpg').click();
      await cell(app, 'IMG_2.jpg').click();
    },
    async 对比度() {
      await killBrowser();
      // The photographer is where they were.
      await showTone();
    },
    async 高光() {
      killChild(app, 'album-service');
      await button(app, '个人中心').click();
      await app.page.getByText(/^138\*{4}8000 · ID/).waitFor();
      await app.page.keyboard.press('Escape');
    },
    async 阴影() {
      await app.kill();
      app = await launchApp({ dataDir });
      listen();
      await button(app, '婚礼').click();
      await openPhoto();
    },
  };
  const moved: string[] = [];
  for (const [name, die] of Object.entries(deaths)) {
    await slider(app, name).press('PageUp');
    await app.page.getByRole('button', { name: `${moved.length + 1}星` }).click();
    moved.push(name);
    await aSecondLater(app);
    await die();
    const values = () => Promise.all(moved.map((key) => slider(app, key).getAttribute('aria-valuenow')));
    await expect.poll(values, { message: name }).toEqual(moved.map(() => '0.1'));
    const stars = app.page.getByRole('button', { name: `${moved.length}星` });
    expect(await stars.getAttribute('aria-pressed'), name).toBe('true');
    await expect.poll(() => app.page.getByRole('img', { name: '效果图' }).count()).toBe(1);
  }

  await pull(app, '对比度', 0.8);
  const dragged = await slider(app, '对比度').getAttribute('aria-valuenow');
  expect(Number(dragged)).toBeGreaterThan(0.5);
  await aSecondLater(app);
  await killBrowser();
  await showTone();
  await expect.poll(() => slider(app, '对比度').getAttribute('aria-valuenow')).toBe(dragged);
  expect(told).toEqual(Array(2).fill('窗口意外关闭，已重新打开。'));

  // The card with the photos is pulled out, and put back.
  await rename(folder, `${folder} 2`);
  // Its cell tells it where that is found out before the click: then it counts as disabled.
  await cell(app, 'ảnh cưới.jpg').click({ force: true });
  await app.page
    .getByText(/照片已被移动或删除|已丢失/)
    .first()
    .waitFor();
  await rename(`${folder} 2`, folder);
  await app.page.evaluate(() => window.dispatchEvent(new Event('focus')));
  await app.page.getByText('照片已被移动或删除').waitFor({ state: 'detached' });
  await cell(app, 'IMG_2.jpg').click();
  await expect.poll(() => slider(app, '阴影').getAttribute('aria-valuenow')).toBe('0.1');
  await app.quit();
  await removeDataDir(dataDir);
});

test('a sync onto 2000 photos is there once it was told, though the application is killed at once', async () => {
  const count = 2000;
  let app = await launchApp({ signedIn: true });
  const { dataDir } = app;
  const folder = join(dataDir, '婚礼');
  await mkdir(folder);
  const nameOf = (index: number) => `IMG_${String(index).padStart(4, '0')}.jpg`;
  const photo = await picture(0).resize(120).jpeg().toBuffer();
  await Promise.all(
    Array.from({ length: count }, (_, index) => writeFile(join(folder, nameOf(index)), photo)),
  );
  await button(app, '打开照片').first().waitFor();
  await app.dropFiles([folder], { x: 640, y: 600 });
  await cell(app, nameOf(0)).click();
  await app.page.getByRole('button', { name: '影调' }).click();
  await slider(app, '曝光').press('PageUp');
  await app.page.keyboard.press('Control+a');
  await app.page.keyboard.press('Control+Shift+c');
  await app.page.getByRole('dialog').getByRole('button', { name: '同步到选中' }).click();
  await app.page
    .getByText(`应用到 ${count - 1} 张`)
    .first()
    .waitFor();
  await app.kill();

  const edits = join(dataDir, 'photo-edits');
  const exposures = async () => {
    const files = (await readdir(edits)).filter((name) => name.endsWith('.json'));
    const texts = await Promise.all(files.map((name) => readFile(join(edits, name), 'utf8')));
    return texts.map((text) => (JSON.parse(text) as PersistedPhotoEdit).params.exposure);
  };
  app = await launchApp({ dataDir });
  await button(app, '婚礼').click();
  await cell(app, nameOf(1)).click();
  await app.page.getByRole('button', { name: '影调' }).click();
  await expect.poll(() => slider(app, '曝光').getAttribute('aria-valuenow')).toBe('0.1');
  await expect.poll(() => readdir(join(dataDir, 'syncs'))).toEqual([]);
  expect(await exposures()).toEqual(Array(count).fill(0.1));
  await app.quit();
  await removeDataDir(dataDir);
});

test('an import and an export that were cut short leave nothing half done, and can be done again', async () => {
  let app = await launchApp({ signedIn: true });
  const { dataDir } = app;
  const folder = join(dataDir, '婚礼');
  const target = join(dataDir, '成片');
  await mkdir(target);
  await shoot(folder);
  const restart = async () => {
    await app.kill();
    app = await launchApp({ dataDir });
    await button(app, '打开照片').first().waitFor();
  };

  await button(app, '打开照片').first().waitFor();
  await app.dropFiles([folder], { x: 640, y: 600 });
  await app.page.getByRole('dialog', { name: '导入图片' }).waitFor();
  await restart();

  await app.dropFiles([folder], { x: 640, y: 600 });
  // Before, the import would tell that it could not read the folder.
  await app.page
    .getByText('正在预加载缩略图')
    .or(app.page.getByRole('tab', { name: '图库' }))
    .waitFor();
  killChild(app, 'library-worker');
  await app.page.getByRole('tab', { name: '图库' }).click();
  await expect.poll(() => thumbnails(app)).toBe(NAMES.length);

  const exportAll = async () => {
    await cell(app, 'IMG_2.jpg').click();
    await app.page.keyboard.press('Control+a');
    app.desktop.openFolder = () => target;
    await app.page.getByRole('button', { name: /^批量导出/ }).click();
    await button(app, '开始导出').click();
  };
  await exportAll();
  const exported = async () => (await readdir(target)).filter((name) => name.endsWith('.jpg'));
  await expect.poll(exported, { interval: 10 }).not.toEqual([]);
  await restart();
  const finished = await exported();
  await button(app, '婚礼').click();
  await app.page.getByRole('tab', { name: '图库' }).click();
  await exportAll();
  await app.page.getByText(`完成：成功 ${NAMES.length} 张`).first().waitFor();
  const names = await exported();
  expect(names).toHaveLength(finished.length + NAMES.length);
  expect((await readdir(target)).filter((name) => name.startsWith('.'))).toEqual([]);
  for (const name of names) await sharp(join(target, name)).stats();
  await app.quit();
  await removeDataDir(dataDir);
});

test('a full disk is told, also to who wants to leave, and what could not be written then is written later', async ({
  skip,
}) => {
  const dataDir = await mkdtemp(join(tmpdir(), 'pellux-test-'));
  const disk = mountDisk(dataDir, 64);
  if (!disk) return skip('no right to mount a disk');
  const photos = await mkdtemp(join(tmpdir(), 'pellux-photos-'));
  const folder = join(photos, '婚礼');
  await shoot(folder);
  let app = await launchApp({ signedIn: true, dataDir });
  try {
    await button(app, '打开照片').first().waitFor();
    await app.dropFiles([folder], { x: 640, y: 600 });
    await cell(app, 'IMG_2.jpg').click();
    await app.page.getByRole('button', { name: '影调' }).click();
    await disk.fill();

    await app.page.getByRole('button', { name: '5星' }).click();
    await slider(app, '曝光').press('PageUp');
    await app.cdp('Page.close');
    await app.page.getByText('1 张照片的修图还没有保存').waitFor();
    await button(app, '取消').click();
    await app.page.getByText('修图保存失败').first().waitFor();
    await disk.makeRoom();
    await app.quit();

    app = await launchApp({ dataDir });
    await button(app, '婚礼').click();
    await cell(app, 'IMG_2.jpg').click();
    await app.page.getByRole('button', { name: '影调' }).click();
    await expect.poll(() => slider(app, '曝光').getAttribute('aria-valuenow')).toBe('0.1');
    expect(await app.page.getByRole('button', { name: '5星' }).getAttribute('aria-pressed')).toBe('true');
  } finally {
    await app.quit();
    disk.unmount();
    await removeDataDir(dataDir);
    await removeDataDir(photos);
  }
});
