/*
 * Builds the renderer's sheet of controls with Vite into a temporary folder, serves it locally and
 * works it in a real browser with mouse and keyboard. What a control did is read from its ARIA
 * state and from the list of events that the sheet writes out. The tests share one page, so slider
 * values and noted events carry over from one to the next: the arrow key test counts from the zero
 * that the first test leaves, and a dialog left open would be in the way of later tests.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import vue from '@vitejs/plugin-vue';
import { type Browser, chromium, type Page } from 'playwright-core';
import { build, type InlineConfig, preview, type PreviewServer } from 'vite';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findBrowser } from '../../src/shell/browser';

let site: PreviewServer;
let browser: Browser;
let page: Page;
let outDir: string;

beforeAll(async () => {
  outDir = await mkdtemp(join(tmpdir(), 'ui-sheet-'));
  // With port 0 the system picks a free port, so the address is known only from the running
  // server's resolved URLs.
  const config: InlineConfig = {
    configFile: false,
    logLevel: 'error',
    root: 'src/renderer',
    plugins: [vue()],
    build: { outDir, rolldownOptions: { input: 'src/renderer/ui-sheet.html' } },
    preview: { host: '127.0.0.1', port: 0 },
  };
  // The preview serves what the build wrote to the folder, so the build has to end first.
  await build(config);
  site = await preview(config);
  browser = await chromium.launch({ executablePath: findBrowser() });
  page = await browser.newPage({ viewport: { width: 1280, height: 800 } });
  await page.goto(`${site.resolvedUrls!.local[0]}ui-sheet.html`);
});

// The optional calls let the folder be removed even when the setup failed before there was a
// server or a browser.
afterAll(async () => {
  await browser?.close();
  await site?.close();
  await rm(outDir, { recursive: true, force: true });
});

const slider = (name: string) => page.getByRole('slider', { name });
const valueOf = async (name: string) => Number(await slider(name).getAttribute('aria-valuenow'));
/** The last things that the sheet noted. */
const events = async (count: number) =>
  (await page.locator('.sheet-events').textContent())!.split('；').filter(Boolean).slice(-count);

test('a slider follows the pointer, finely with Shift, and ends the edit once', async () => {
  const box = (await slider('高光').boundingBox())!;
  const x = (share: number) => box.x + box.width * share;
  const y = box.y + 3;
  // The slider runs from -1 to 1, so half its width is 0. The thumb is held 4 pixels beside its
  // centre, and that offset is kept: at three quarters plus 4 the value is exactly 0.5. The
  // pointer may also stray far below, or past the end, where the value stops at 1.
  await page.mouse.move(x(0.5) + 4, y);
  await page.mouse.down();
  expect(await valueOf('高光'), 'grasping the thumb moves nothing').toBe(0);
  await page.mouse.move(x(0.75) + 4, y + 200);
  expect(await valueOf('高光')).toBe(0.5);
  await page.mouse.move(x(2), y);
  expect(await valueOf('高光')).toBe(1);
  // Back to 0 before Shift goes down. Half the width would then add 1, but with Shift it adds a
  // tenth of that, 0.1.
  await page.mouse.move(x(0.5) + 4, y);
  await page.keyboard.down('Shift');
  await page.mouse.move(x(1) + 4, y);
  expect(await valueOf('高光')).toBe(0.1);
  await page.keyboard.up('Shift');
  await page.mouse.up();
  // Four are asked for and three come back: the log holds nothing else yet, so the values passed
  // on the way were not committed.
  expect(await events(4)).toEqual(['dragstart', 'commit 高光 0.1', 'dragend']);

  // The presses land near the left end, yet the double click resets the slider to 0.
  await slider('高光').dblclick({ position: { x: 20, y: 12 } });
  expect(await valueOf('高光')).toBe(0);
  expect(await events(3), 'one edit').toEqual(['dragstart', 'commit 高光 0', 'dragend']);
});

test('arrow keys leave zero although the owner holds small values there', async () => {
  await slider('高光').focus();
  const seen = [];
  // Each press adds 0.01, and the owner turns 0.01 and 0.02 back into 0. The third press still
  // arrives at 0.03, so the presses add up; counting from the shown value would stay at 0 for
  // ever.
  for (let press = 0; press < 4; press++) {
    await page.keyboard.press('ArrowRight');
    seen.push(await valueOf('高光'));
  }
  expect(seen).toEqual([0, 0, 0.03, 0.04]);
  // Shift makes the step ten times as large: 0.04 - 0.1 = -0.06.
  await page.keyboard.press('Shift+ArrowLeft');
  expect(await valueOf('高光')).toBe(-0.06);
  await page.keyboard.press('End');
  expect(await valueOf('高光')).toBe(1);
  // A second down without an up is what a held key sends. Two steps from 1 give 0.98, committed
  // once.
  await page.keyboard.down('ArrowLeft');
  await page.keyboard.down('ArrowLeft');
  await page.keyboard.up('ArrowLeft');
  expect(await events(3), 'a key held down is one edit').toEqual([
    'dragstart',
    'commit 高光 0.98',
    'dragend',
  ]);
});

test('the wheel turns a slider only on purpose', async () => {
  await slider('对比度').click({ position: { x: 20, y: 12 } });
  const before = await valueOf('对比度');
  // The slider has the focus and the pointer is over it, and still the wheel alone must not change
  // it.
  await page.mouse.wheel(0, -100);
  expect(await valueOf('对比度')).toBe(before);
  await page.keyboard.down('Control');
  await page.mouse.wheel(0, -100);
  await page.keyboard.up('Control');
  // Playwright does not wait for the page to handle a wheel event, hence the polling here and for
  // the commit.
  await expect.poll(() => valueOf('对比度')).toBeCloseTo(before + 0.01);
  const commit = `commit 对比度 ${await valueOf('对比度')}`;
  await expect.poll(() => events(3)).toEqual(['dragstart', commit, 'dragend']);
});

test('an edit that waits for more ends as soon as the hand turns to something else', async () => {
  const box = (await slider('阴影').boundingBox())!;
  await slider('对比度').click({ position: { x: 30, y: 12 } });
  await page.mouse.move(box.x + 40, box.y + 12);
  await page.mouse.down();
  const commit = `commit 对比度 ${await valueOf('对比度')}`;
  // The first edit is closed completely before the second one starts, so their events never
  // interleave.
  expect(await events(4)).toEqual(['dragstart', commit, 'dragend', 'dragstart']);
  // Longer than the first one would have waited.
  await page.waitForTimeout(400);
  await page.mouse.move(box.x + 60, box.y + 12);
  await page.mouse.up();
  expect(await events(3)).toEqual(['dragstart', `commit 阴影 ${await valueOf('阴影')}`, 'dragend']);

  const wheelOver = async (name: string) => {
    await slider(name).hover();
    await page.mouse.wheel(0, -100);
  };
  await page.keyboard.down('Control');
  await wheelOver('对比度');
  await wheelOver('对比度');
  await wheelOver('阴影');
  // As a curve's point would be taken hold of.
  await page.getByText('右键打开菜单').dispatchEvent('pointerdown');
  // Read while Control is still down, so its release can't be what ended the last edit.
  const ended = await events(6);
  await page.keyboard.up('Control');
  const turned = ['对比度', '阴影'].map(async (name) => [
    'dragstart',
    `commit ${name} ${await valueOf(name)}`,
    'dragend',
  ]);
  expect(ended).toEqual((await Promise.all(turned)).flat());
});

test('a choice is told also when it is the one in force', async () => {
  for (const stars of [3, 3, 4]) {
    await page.getByRole('combobox', { name: '星级' }).click();
    await page.getByRole('option', { name: `≥ ${stars} 星` }).click();
  }
  expect(await events(3)).toEqual(['rating 3', 'rating 3', 'rating 4']);
  expect(await page.getByRole('combobox', { name: '星级' }).textContent()).toContain('≥ 4 星');
});

test('a dialog closes by a press outside, not by one that began inside or opened it', async () => {
  const opener = page.getByRole('button', { name: '对话框' });
  const dialog = page.getByRole('dialog', { name: '导出照片' });
  // The second press comes when the first may already have opened the dialog, and must not count
  // as one outside it.
  await opener.dblclick();
  await page.waitForTimeout(500);
  const box = (await dialog.boundingBox())!;
  await page.mouse.move(box.x + 30, box.y + 70);
  // Pressed inside and released outside, as when selecting text too far: the dialog stays.
  await page.mouse.down();
  await page.mouse.move(10, 10);
  await page.mouse.up();
  await page.waitForTimeout(200);
  expect(await dialog.isVisible()).toBe(true);

  // Tab goes round within the dialog and never reaches the page behind it.
  for (let press = 0; press < 8; press++) await page.keyboard.press('Tab');
  expect(await dialog.evaluate((element) => element.contains(document.activeElement))).toBe(true);

  await page.mouse.click(10, 10);
  await dialog.waitFor({ state: 'hidden' });
  expect(await opener.evaluate((element) => element === document.activeElement)).toBe(true);

  await page.getByRole('button', { name: '不可关闭' }).click();
  await page.keyboard.press('Escape');
  await page.mouse.click(10, 10);
  await page.waitForTimeout(200);
  expect(await page.getByRole('dialog', { name: '正在导入' }).isVisible()).toBe(true);
  await page.getByRole('button', { name: '停止' }).click();
});

test('a number field reads what people type, and its Escape leaves the dialog open', async () => {
  await page.getByRole('button', { name: '对话框' }).click();
  const dialog = page.getByRole('dialog', { name: '导出照片' });
  const field = dialog.getByRole('textbox', { name: '质量' });
  // Full-width digits are read as plain ones, and 1,000 is read whole and then limited to 100.
  // What holds no number brings back the last value, so the last two rows rely on the second.
  for (const [typed, shown] of [
    ['８０', '80'],
    ['1,000', '100'],
    ['很高', '100'],
    ['', '100'],
  ]) {
    await field.fill(typed);
    await field.press('Enter');
    expect(await field.inputValue(), typed).toBe(shown);
  }
  await field.press('Shift+ArrowDown');
  expect(await field.inputValue()).toBe('90');

  // The first Escape only drops the typed 5 and restores 90; the second one closes the dialog.
  await field.fill('5');
  await field.press('Escape');
  expect(await field.inputValue()).toBe('90');
  expect(await dialog.isVisible()).toBe(true);
  await field.press('Escape');
  await dialog.waitFor({ state: 'hidden' });
});

test('a dangerous question has its focus on the harmless answer', async () => {
  const ask = page.getByRole('button', { name: '确认' });
  await ask.click();
  await page.getByRole('alertdialog').waitFor();
  // Enter goes to whatever has the focus, and the first answer noted is false.
  await page.keyboard.press('Enter');
  await page.getByRole('alertdialog').waitFor({ state: 'hidden' });
  await ask.click();
  await page.getByRole('button', { name: '清空' }).click();
  expect(await events(2)).toEqual(['confirm false', 'confirm true']);
});

test('a context menu opens at the pointer and runs what is chosen by keyboard', async () => {
  await page.getByText('右键打开菜单').click({ button: 'right' });
  await page.getByRole('menuitem', { name: '移动到分类' }).waitFor();
  await page.keyboard.press('End');
  await page.keyboard.press('ArrowUp');
  await page.keyboard.press('ArrowRight');
  await page.getByRole('menuitemcheckbox', { name: '仪式' }).click();
  expect(await events(1)).toEqual(['menu 仪式']);

  const beside = (await page.getByRole('button', { name: '对话框' }).boundingBox())!;
  await page.getByText('右键打开菜单').click({ button: 'right' });
  await page.getByRole('menuitem', { name: '移动到分类' }).waitFor();
  // One press both closes the menu and reaches the button beneath, which opens its dialog.
  await page.mouse.click(beside.x + 5, beside.y + 5);
  await page.getByRole('dialog').waitFor();
  expect(await page.getByRole('menu').count()).toBe(0);
  await page.keyboard.press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'hidden' });
});

test('a disabled button still tells what it is for', async () => {
  // Force skips the check that the button itself receives the pointer, which a disabled one may
  // not.
  await page.getByRole('button', { name: '粘贴到当前' }).hover({ force: true });
  await page.getByRole('tooltip').waitFor();
  expect(await page.getByRole('tooltip').textContent()).toContain('若胶片条有勾选');
});
