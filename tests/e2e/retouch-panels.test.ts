import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { endApp, launchApp, type LaunchedApp } from '../support/app';
import { drag } from '../support/drag';
import { launchWithPhotos } from '../support/photos';

const GREYS = { a: 0x40, b: 0x60, c: 0x80, d: 0xa0, e: 0xc0 };
type Name = keyof typeof GREYS;

let app: LaunchedApp;
let page: Page;

beforeAll(async () => {
  const names = Object.keys(GREYS).map((name) => `${name}.jpg`);
  app = await launchWithPhotos(names, (path, name) => {
    const grey = GREYS[name[0] as Name];
    const background = { r: grey, g: grey, b: grey };
    return sharp({ create: { width: 900, height: 600, channels: 3, background } })
      .jpeg()
      .toFile(path);
  });
  page = app.page;
  await page.getByRole('button', { name: '影调', expanded: false }).click();
});

afterAll(() => endApp(app));

const shownGrey = () =>
  page.evaluate(() => {
    const canvas = document.querySelector<HTMLCanvasElement>('[aria-label="效果图"] canvas');
    if (!canvas) return null;
    const { width, height } = canvas;
    return canvas.getContext('2d')!.getImageData(width / 2, height / 2, 1, 1).data[0];
  });

const slider = (name: string) => page.getByRole('slider', { name, exact: false });
const field = (name: string) => page.getByRole('textbox', { name: `${name} 数值` });
const valueOf = async (name: string) => Number(await slider(name).getAttribute('aria-valuenow'));
const cell = (name: string) => page.getByRole('option', { name: `${name}.jpg` });
const order = () =>
  page.getByRole('option').evaluateAll((cells) => cells.map((c) => c.ariaLabel![0]).join(''));

test('each drag, typed value and curve point is one step back and forth', async () => {
  await expect.poll(shownGrey).toBe(GREYS.a);
  const track = (await slider('曝光').boundingBox())!;
  const at = (share: number) => ({ x: track.x + share * track.width, y: track.y + track.height / 2 });
  await drag(page, at(0.5), at(0.75));
  expect(await valueOf('曝光')).toBe(0.5);
  await expect.poll(shownGrey).toBeGreaterThan(GREYS.a + 8);

  // A press on the picture ends the typing.
  await field('对比度').fill('-12%');
  await page.getByRole('img', { name: '效果图' }).click();
  expect(await valueOf('对比度')).toBe(-0.12);
  // Who only passes through a field changes nothing.
  await field('对比度').focus();
  await field('高光').focus();
  await page.keyboard.press('Escape');

  await page.getByRole('button', { name: '曲线' }).click();
  const point = slider('主曲线，中间调');
  const grip = (await point.boundingBox())!;
  const centre = { x: grip.x + grip.width / 2, y: grip.y + grip.height / 2 };
  await drag(page, centre, { x: centre.x, y: centre.y - 40 }, { rest: true });
  expect(Number(await point.getAttribute('aria-valuenow'))).toBeGreaterThan(55);

  await point.dblclick();
  expect(await point.getAttribute('aria-valuenow')).toBe('50');
  await page.keyboard.press('Control+z');
  await expect.poll(async () => Number(await point.getAttribute('aria-valuenow'))).toBeGreaterThan(55);
  await page.keyboard.press('Control+z');
  await expect.poll(() => point.getAttribute('aria-valuenow')).toBe('50');
  await page.keyboard.press('Control+z');
  await expect.poll(() => valueOf('对比度')).toBe(0);
  expect(await valueOf('曝光')).toBe(0.5);
  await page.keyboard.press('Control+z');
  await expect.poll(shownGrey).toBe(GREYS.a);
  await page.keyboard.press('Control+y');
  await expect.poll(() => valueOf('曝光')).toBe(0.5);
  // Too small to leave zero: what can be done again stays.
  await slider('白色').press('ArrowRight');

  await page.getByRole('tab', { name: '历史记录' }).click();
  await page.getByRole('button', { name: '步骤 4' }).click();
  await page.getByRole('button', { name: '步骤 4（当前）' }).waitFor();
  await page.getByRole('tab', { name: '色彩调节' }).click();
  expect([await valueOf('曝光'), await valueOf('对比度')]).toEqual([0.5, -0.12]);
});

test('the strip opens, ticks and moves photos by pointer and keyboard', async () => {
  const ticked = () => page.getByRole('option', { selected: true }).count();
  await cell('b').click();
  await expect.poll(shownGrey).toBe(GREYS.b);
  expect(await ticked()).toBe(0);
  await cell('d').click({ modifiers: ['Shift'] });
  expect(await ticked()).toBe(3);
  await expect.poll(shownGrey).toBe(GREYS.d);
  await cell('c').hover();
  await cell('c').click({ position: { x: 12, y: 12 } });
  expect(await ticked(), 'its check box alone').toBe(2);
  expect(await cell('d').getAttribute('aria-current')).toBe('true');

  await page.keyboard.press('ArrowLeft');
  await expect.poll(shownGrey).toBe(GREYS.c);
  await page.keyboard.press('Space');
  expect(await ticked()).toBe(3);

  const box = (await cell('b').boundingBox())!;
  const centre = { x: box.x + 40, y: box.y + 50 };
  await drag(page, centre, centre, { rest: true });
  expect(await page.getByRole('combobox', { name: '排序' }).textContent()).toContain('文件名');
  await drag(page, centre, { x: centre.x + 2 * 78, y: centre.y }, { rest: true });
  expect(await order()).toBe('acdbe');
  await page.getByRole('listbox', { name: '照片' }).focus();
  await page.keyboard.press('Alt+ArrowLeft');
  expect(await order()).toBe('cadbe');
  expect(await cell('c').getAttribute('aria-current')).toBe('true');
});

test('the keys lead through the photos and mark them wherever the mouse has been', async () => {
  const current = (name: string) => page.locator(`[aria-current][aria-label="${name}.jpg"]`).waitFor();
  await page.getByRole('tab', { name: '历史记录' }).click();
  await page.keyboard.press('ArrowRight');
  await current('a');
  await page.getByRole('tab', { name: '色彩调节' }).click();
  // The curve has one too.
  const highlights = slider('高光，双击归零');
  const { x, y, width } = (await highlights.boundingBox())!;
  const middle = { x: x + width / 2, y: y + 12 };
  await drag(page, middle, { ...middle, x: middle.x + 60 });
  for (const key of ['2', 'ArrowRight', '3']) await page.keyboard.press(key);
  await current('d');
  expect(await page.getByRole('button', { name: '3星' }).getAttribute('aria-pressed')).toBe('true');

  // Who has chosen a slider or a field has the keys there.
  await highlights.click();
  for (const key of ['ArrowLeft', 'ArrowLeft', 'ArrowLeft', '5']) await page.keyboard.press(key);
  // The photo may still be opening: what a quick hand does follows.
  await expect.poll(async () => Number(await highlights.getAttribute('aria-valuenow'))).toBeLessThan(0);
  await field('高光').click();
  await page.keyboard.press('4');
  await page.keyboard.press('Escape');
  expect(await page.getByRole('button', { name: '4星' }).getAttribute('aria-pressed')).toBe('false');

  await page.getByRole('img', { name: '效果图' }).click();
  await page.keyboard.press('Control+z');
  await page.keyboard.press('ArrowLeft');
  await current('a');
  expect(await page.getByRole('button', { name: '2星' }).getAttribute('aria-pressed')).toBe('true');
  await page.keyboard.press('Control+z');
  await page.keyboard.press('ArrowLeft');
  await current('c');
});

test('an edit is reset or removed with its photo only once the user agrees', async () => {
  await cell('e').click();
  await expect.poll(shownGrey).toBe(GREYS.e);
  await slider('曝光').press('PageDown');
  await expect.poll(shownGrey).toBeLessThan(GREYS.e);
  for (const answer of ['取消', '重置']) {
    expect(await shownGrey()).toBeLessThan(GREYS.e);
    await cell('e').click({ button: 'right' });
    await page.getByRole('menuitem', { name: '重置修图效果' }).click();
    await page.getByRole('alertdialog').getByRole('button', { name: answer }).click();
  }
  await expect.poll(shownGrey).toBe(GREYS.e);

  await slider('曝光').press('PageDown');
  await expect.poll(shownGrey).toBeLessThan(GREYS.e);
  await cell('e').click({ button: 'right' });
  await page.getByRole('menuitem', { name: '从项目中移除' }).click();
  await page.getByRole('alertdialog').getByRole('button', { name: '移除' }).click();
  await expect.poll(shownGrey).toBe(GREYS.b);
  expect(await order()).toBe('cadb');

  // Its file is still there; added again, it comes without the edit.
  await page.getByRole('button', { name: '添加照片' }).click();
  await cell('e').click();
  await expect.poll(shownGrey).toBe(GREYS.e);
});

test('an edit reaches the ticked photos, and a preset another one', async () => {
  await cell('a').click();
  await page.getByRole('button', { name: '清除' }).click();
  await cell('b').click({ modifiers: ['Control'] });
  await cell('c').click({ modifiers: ['Control'] });
  // A quick hand does not wait for the photo.
  await cell('a').click();
  await page.keyboard.press('Control+Shift+c');
  const dialog = page.getByRole('dialog', { name: '同步到选中图片' });
  await dialog.waitFor();
  // The keys are back with the photos while it still fades away.
  await page.keyboard.press('Escape');
  await page.keyboard.press('Control+Shift+c');
  await dialog.getByRole('checkbox', { name: '人像美化' }).click();
  await dialog.getByRole('button', { name: '同步到选中' }).click();
  await dialog.waitFor({ state: 'detached' });
  expect(await page.getByText('已同步').count()).toBe(2);

  // The photo with the edit is easily mistaken for the open one.
  await cell('d').click();
  await page.keyboard.press('Control+Shift+c');
  await dialog.getByText('d.jpg').waitFor();
  await page.keyboard.press('Enter');
  await page.getByRole('alertdialog', { name: '清除 2 张照片的修图？' }).waitFor();
  await page.keyboard.press('Escape');
  await dialog.getByRole('button', { name: '取消' }).click();
  await dialog.waitFor({ state: 'detached' });
  await cell('b').click();
  await expect.poll(shownGrey).toBeGreaterThan(GREYS.b + 8);
  expect(await valueOf('对比度')).toBe(-0.12);

  await page.getByRole('button', { name: '预设' }).click();
  const presets = page.getByRole('dialog', { name: '预设' });
  await presets.getByRole('textbox', { name: '预设名称' }).fill('暖一点 / 婚礼');
  await page.keyboard.press('Enter');
  await presets.getByRole('button', { name: '暖一点 / 婚礼', exact: true }).waitFor();
  await cell('d').click();
  await expect.poll(shownGrey).toBe(GREYS.d);
  await presets.getByRole('button', { name: '暖一点 / 婚礼', exact: true }).click();
  await presets.waitFor({ state: 'detached' });
  await expect.poll(() => valueOf('曝光')).toBe(0.5);
  await page.keyboard.press('Control+z');
  await expect.poll(() => valueOf('曝光')).toBe(0);
});

test('a new start finds the order, the marks, the edits and the presets', async () => {
  await cell('a').click();
  await page.getByRole('button', { name: '4星' }).click();
  await app.quit();
  app = await launchApp({ dataDir: app.dataDir });
  page = app.page;
  await page.getByRole('button', { name: 'a', exact: true }).click();
  await cell('a').click();
  await page.getByRole('combobox', { name: '排序' }).click();
  await page.getByRole('option', { name: '手动排序' }).click();
  expect(await order()).toBe('cadbe');
  await page.getByRole('button', { name: '影调' }).click();
  await expect.poll(() => valueOf('曝光')).toBe(0.5);
  expect(await page.getByRole('button', { name: '4星' }).getAttribute('aria-pressed')).toBe('true');
  await cell('c').click();
  await expect.poll(() => valueOf('对比度')).toBe(-0.12);
  await page.getByRole('button', { name: '预设' }).click();
  const preset = page.getByRole('button', { name: '暖一点 / 婚礼', exact: true });
  for (const answer of ['取消', '删除']) {
    await preset.waitFor();
    await page.getByRole('button', { name: '删除「暖一点 / 婚礼」' }).click();
    await page.getByRole('alertdialog').getByRole('button', { name: answer }).click();
  }
  await preset.waitFor({ state: 'detached' });
});

test('a sync can be called off while its photo still opens; once it runs, its dialog stays', async () => {
  await page.evaluate(() => {
    const { openPreview, keepSync } = api.editor;
    const until = (event: string) => new Promise((resolve) => window.addEventListener(event, resolve));
    const [opened, kept] = ['test:open', 'test:keep'].map(until);
    api.editor.openPreview = (...photo) => opened.then(() => openPreview(...photo));
    api.editor.keepSync = (sync) => kept.then(() => keepSync(sync));
  });
  const tell = (event: string) => page.evaluate((name) => window.dispatchEvent(new Event(name)), event);
  const dialog = page.getByRole('dialog', { name: '同步到选中图片' });
  const startSync = async () => {
    await page.keyboard.press('Control+Shift+c');
    await dialog.getByRole('button', { name: '同步到选中' }).click();
  };
  await page.getByRole('button', { name: '全选' }).click();
  await cell('e').click();
  await page.getByText('正在切换到 e.jpg').first().waitFor();
  await field('曝光').fill('50');
  await field('曝光').press('Enter');
  await startSync();
  await page.keyboard.press('Escape');
  await dialog.waitFor({ state: 'detached' });
  await tell('test:open');
  await expect.poll(() => valueOf('曝光')).toBe(0.5);
  expect(await page.getByText('已同步').count()).toBe(0);

  await startSync();
  await dialog.getByRole('button', { name: '取消', disabled: true }).waitFor();
  await page.keyboard.press('Escape');
  expect(await dialog.getAttribute('data-state')).toBe('open');
  await tell('test:keep');
  await page.getByText('已同步').first().waitFor();
  await dialog.waitFor({ state: 'detached' });
});
