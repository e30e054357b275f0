/*
 * Exercises the retouch view with real mouse and key input: comparison, cropping, zooming,
 * panning, close inspection and recovery of the canvas. The tests share one app and one page and
 * build on each other, so their order matters: the exposure raised in the first and the quarter
 * turn of the second are still expected after the restart. Most checks compare boxes on screen or
 * single canvas pixels. A test that opens the comparison closes it again, because the same key
 * does both.
 */
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { endApp, killChild, launchApp, type LaunchedApp } from '../support/app';
import { drag, flick } from '../support/drag';
import { launchWithPhotos } from '../support/photos';

let app: LaunchedApp;
let page: Page;

/** Its left half is darker than its right one. */
async function takePhoto(path: string) {
  // The left 750 columns get grey 64 and the right ones 144. A reading at a share of 0.25
  // therefore falls in the dark half, and an edit or a wrong place shows in the number.
  const half = sharp({ create: { width: 750, height: 1000, channels: 3, background: '#404040' } });
  await sharp({ create: { width: 1500, height: 1000, channels: 3, background: '#909090' } })
    .composite([{ input: await half.png().toBuffer(), left: 0, top: 0 }])
    .jpeg({ quality: 95 })
    .toFile(path);
}

beforeAll(async () => {
  app = await launchWithPhotos(['a.jpg'], takePhoto);
  page = app.page;
  // A page without a canvas counts as width 0, so this waits for both the element and a picture of
  // useful size.
  await page.waitForFunction(() => (document.querySelector('canvas')?.width ?? 0) > 600);
});

afterAll(() => endApp(app));

const frame = (name: string) => page.getByRole('img', { name, exact: true });
const boxOf = async (name: string) => (await frame(name).boundingBox())!;

/** The grey of the picture at a share of its width, in the middle of its height. */
const greyAt = (name: string, share: number) =>
  frame(name)
    .locator('canvas')
    .evaluate((canvas: HTMLCanvasElement, x) => {
      // Only the red channel is returned, which is enough for grey. At a width of 1500, a share of
      // 0.25 reads column 375. An odd height gives a half row, which getImageData cuts down to a
      // whole one.
      const { width, height } = canvas;
      return canvas.getContext('2d')!.getImageData(Math.floor(x * width), height / 2, 1, 1).data[0];
    }, share);

const shownRatio = async () => {
  // Measured on the screen, not from the canvas's own pixel count, so it tells what the user sees.
  const { width, height } = await boxOf('效果图');
  return width / height;
};

async function chooseView(view: string) {
  await page.getByRole('combobox', { name: '对比视图' }).click();
  await page.getByRole('option', { name: view }).click();
}

const stageBox = async () => (await page.getByLabel('照片，方向键移动画面').boundingBox())!;
const splitLine = () => page.getByRole('slider', { name: '对比分割线' });

test('the unedited frame stands beside the graded one in each view, at the same place', async () => {
  await page.getByRole('button', { name: '影调' }).click();
  const slider = (await page.getByRole('slider', { name: '曝光' }).boundingBox())!;
  // A click at four fifths of the slider raises the exposure. The dark half must then rise from 64
  // to above 80, which later tests use as the sign that the edit is present.
  await page.mouse.click(slider.x + 0.8 * slider.width, slider.y + slider.height / 2);
  await expect.poll(() => greyAt('效果图', 0.25)).toBeGreaterThan(0x50);

  await page.keyboard.press('`');
  await frame('原图').waitFor();
  expect(await frame('效果图').isVisible()).toBe(false);
  // A precision of -1 allows a difference of less than 5, which leaves room for JPEG rounding.
  expect(await greyAt('原图', 0.25)).toBeCloseTo(0x40, -1);

  await chooseView('分割对比');
  expect(await boxOf('原图')).toEqual(await boxOf('效果图'));
  await splitLine().press('Shift+ArrowLeft');
  expect(await splitLine().getAttribute('aria-valuenow')).toBe('40');

  // Tells which share of the picture lies in the middle of its pane. A pane 400 wide at x = 0 with
  // a picture 800 wide at x = 100 gives (200 - 100) / 800 = 0.125. Equal shares mean that both
  // panes show the same place, although they stand apart on the screen.
  const middle = async (name: string) => {
    const canvas = await boxOf(name);
    const pane = (await frame(name).locator('../..').boundingBox())!;
    return (pane.x + pane.width / 2 - canvas.x) / canvas.width;
  };
  await chooseView('并排对比');
  expect(await middle('原图')).toBeCloseTo(await middle('效果图'), 2);
  expect(await greyAt('原图', 0.25)).toBeLessThan(await greyAt('效果图', 0.25));

  await page.keyboard.press('`');
  await frame('原图').waitFor({ state: 'detached' });
});

test('a photo is levelled with the hand, cropped to a ratio, turned, and the screen shows it', async () => {
  await page.getByRole('tab', { name: '裁剪旋转' }).click();
  const panelValue = () =>
    page.getByRole('slider', { name: '水平旋转，双击归零' }).getAttribute('aria-valuenow');
  const handle = (await page.getByRole('slider', { name: '水平旋转', exact: true }).boundingBox())!;
  const whole = await boxOf('效果图');
  await chooseView('单图对比');
  await page.keyboard.press('`');
  // The comparison must leave the picture at the same place and size during cropping.
  expect(await boxOf('原图'), 'compared while it is cropped').toEqual(whole);
  await page.keyboard.press('`');

  const centre = { x: whole.x + whole.width / 2, y: whole.y + whole.height / 2 };
  const grip = { x: handle.x + handle.width / 2, y: handle.y + handle.height / 2 };
  // The hand moves on a circle around the picture's centre, and the distance to the handle is its
  // radius. An angle of 0 gives the handle's own height again. With a radius of 300, 10 degrees
  // lead 52 pixels to the right and to a height of 295 above the centre.
  const reach = centre.y - grip.y;
  const atAngle = (degrees: number) => {
    const angle = (degrees * Math.PI) / 180;
    return { x: centre.x + reach * Math.sin(angle), y: centre.y - reach * Math.cos(angle) };
  };
  await drag(page, grip, atAngle(10));
  expect(Number(await panelValue())).toBeCloseTo(10, 0);
  await page.getByRole('slider', { name: '水平旋转，双击归零' }).dblclick();
  expect(await panelValue()).toBe('0');

  await page.getByRole('button', { name: '1:1' }).click();
  const corner = (await page.getByRole('button', { name: /^右下角/ }).boundingBox())!;
  // The press starts 7 pixels inside the corner's button so that it lands on it. The drag is
  // uneven, 300 by 250, yet the result must be square because the ratio is fixed.
  await drag(page, { x: corner.x + 7, y: corner.y + 7 }, { x: corner.x - 300, y: corner.y - 250 });
  await page.getByRole('button', { name: '完成裁剪' }).click();
  await expect.poll(shownRatio).toBeCloseTo(1, 1);
  expect((await boxOf('效果图')).height, 'as large as the stage').toBe((await stageBox()).height);

  await page.getByRole('tab', { name: '裁剪旋转' }).click();
  await page.getByRole('button', { name: '↻ 90°' }).click();
  await page.getByRole('button', { name: '完成裁剪' }).click();
  await page.getByRole('button', { name: '完成裁剪' }).waitFor({ state: 'detached' });
  // The ratio after the turn is that of the whole photo standing upright, 0.667, and not the
  // square of before. The restart test expects the same value.
  await expect.poll(shownRatio).toBeCloseTo(1000 / 1500, 2);
});

test('the first press of a zoom button goes the way it says from any fitted size', async () => {
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
  const fitted = (await boxOf('效果图')).height;
  await press('缩小');
  expect((await boxOf('效果图')).height).toBeLessThan(fitted);
  // Back to the fitted size, so that the enlarging press is also a first one.
  await press('合适');
  await press('放大');
  expect((await boxOf('效果图')).height).toBeGreaterThan(fitted);
  await press('合适');
});

test('the wheel holds the point under the pointer, and a held press moves the picture with the hand', async () => {
  const fitted = await boxOf('效果图');
  // A pointer stands on whole pixels.
  const pointer = {
    x: Math.round(fitted.x + 0.55 * fitted.width),
    y: Math.round(fitted.y + 0.6 * fitted.height),
  };
  // Worked out from the rounded pointer, so rounding does not count as drift in the check below.
  const share = { x: (pointer.x - fitted.x) / fitted.width, y: (pointer.y - fitted.y) / fitted.height };
  await page.mouse.move(pointer.x, pointer.y);
  // 35 steps in and 5 out: the point has to hold in both directions, and the net 30 steps still
  // leave the picture more than three times as wide.
  for (let step = 0; step < 40; step++) await page.mouse.wheel(0, step < 35 ? -90 : 90);
  await expect.poll(async () => (await boxOf('效果图')).width).toBeGreaterThan(3 * fitted.width);
  const zoomed = await boxOf('效果图');
  // Where the same share of the picture lies now, minus where the pointer stands. It would be 0 in
  // both directions if nothing had slipped.
  const off = [zoomed.x + share.x * zoomed.width - pointer.x, zoomed.y + share.y * zoomed.height - pointer.y];
  for (const pixels of off) expect(Math.abs(pixels), 'pixels off the pointer').toBeLessThan(1.5);

  // Its sides are not exactly those of the smaller one.
  const pixelsShown = () =>
    frame('效果图')
      .locator('canvas')
      .evaluate((canvas: HTMLCanvasElement) => canvas.width);
  await expect.poll(pixelsShown, { message: 'a larger decode' }).toBe(1500);
  // The larger decode replaces the smaller one without a jump: only the canvas's pixel count may
  // change, not its box on screen.
  expect(await boxOf('效果图')).toEqual(zoomed);

  const before = await boxOf('效果图');
  await drag(page, pointer, { x: pointer.x + 60, y: pointer.y - 40 }, { rest: true });
  const after = await boxOf('效果图');
  expect([after.x - before.x, after.y - before.y]).toEqual([60, -40]);
  // The same kind of drag without the rest must not move the picture.
  await flick(page, pointer, { x: pointer.x + 60, y: pointer.y });
  expect((await boxOf('效果图')).x, 'a quick drag stays free for tools').toBe(after.x);

  await chooseView('分割对比');
  await page.keyboard.press('`');
  // Home sends the line to the start of its range, and the picture is now far larger than when it
  // was fitted. Opening the comparison again has to bring the line back into the visible stage.
  await splitLine().press('Home');
  await page.keyboard.press('`');
  await splitLine().waitFor({ state: 'detached' });
  await page.keyboard.press('`');
  const stage = await stageBox();
  const line = (await splitLine().boundingBox())!;
  expect(line.x, 'the line where one looks').toBeGreaterThan(stage.x);
  expect(line.x + line.width).toBeLessThan(stage.x + stage.width);
  await page.keyboard.press('`');
  await splitLine().waitFor({ state: 'detached' });

  // The share of the picture's width that lies in the middle of the stage, taken before and after
  // the window grows.
  const middle = async () => {
    const [{ x, width }, picture] = [await stageBox(), await boxOf('效果图')];
    return (x + width / 2 - picture.x) / picture.width;
  };
  const windowSize = await page.evaluate(() => ({ width: innerWidth, height: innerHeight }));
  // Just so near to the right edge that the middle can stay where it is.
  await page
    .getByLabel('照片，方向键移动画面')
    .evaluate((pane) => (pane.scrollLeft = pane.scrollWidth - pane.clientWidth - 200));
  const seen = await middle();
  // If the stage gets all of the 390 extra pixels, 195 of them open on each side of the middle.
  // The 200 left beyond the right edge just cover that, so the middle need not shift.
  await page.setViewportSize({ ...windowSize, width: windowSize.width + 390 });
  await expect.poll(async () => (await stageBox()).width).toBeGreaterThan(stage.width);
  expect(await middle(), 'in a larger window').toBeCloseTo(seen, 2);
});

test('a dropped photo joins the strip, Ctrl+A ticks all, and a new start shows the crop again', async () => {
  const second = join(app.dataDir, 'b.jpg');
  await takePhoto(second);
  await app.dropFiles([second], { x: 400, y: 300 });
  await page.getByRole('option', { name: 'b.jpg' }).waitFor();
  await page.keyboard.press('Control+a');
  await page.getByText('已全选 2 张').first().waitFor();

  await app.quit();
  // Both shared variables have to be replaced: the helpers read the page at each call, and the
  // last hook ends whichever app is current.
  app = await launchApp({ dataDir: app.dataDir });
  page = app.page;
  await page.getByRole('button', { name: 'a', exact: true }).click();
  await page.getByRole('option', { name: 'a.jpg' }).click();
  await expect.poll(() => greyAt('效果图', 0.25)).toBeGreaterThan(0x50);
  await expect.poll(shownRatio).toBeCloseTo(1000 / 1500, 2);
});

test('looked at closely, a photo shows the pixels of its file, and the hand at work comes first', async () => {
  const [width, height] = [3600, 2400];
  const fine = join(app.dataDir, 'fine.jpg');
  // Stripes two pixels wide, 64 and 192. The width is a multiple of 4, so each row begins alike
  // and the stripes stand upright. Scaled down to fit, they blend to their mean of 128; only the
  // file's own pixels show the contrast.
  const stripes = Uint8Array.from({ length: width * height }, (_, i) => (i % 4 < 2 ? 64 : 192));
  await sharp(stripes, { raw: { width, height, channels: 1 } })
    .jpeg({ quality: 95 })
    .toFile(fine);
  await app.dropFiles([fine], { x: 400, y: 300 });
  await page.getByRole('tab', { name: '精修' }).click();
  await page.getByRole('option', { name: 'fine.jpg' }).click();
  await expect.poll(() => greyAt('效果图', 0.5)).toBeCloseTo(128, -1);

  const piece = page.locator('canvas.inspect');
  /** Between its darkest and its brightest pixel. */
  const contrast = () =>
    piece.evaluate((canvas: HTMLCanvasElement) => {
      const { data } = canvas.getContext('2d')!.getImageData(200, 200, 64, 1);
      // The data holds four bytes for each pixel, so each fourth one is the red value.
      const greys = data.filter((_, i) => i % 4 === 0);
      return Math.max(...greys) - Math.min(...greys);
    });
  await page.getByRole('combobox', { name: '缩放' }).click();
  await page.getByRole('option', { name: '300%' }).click();
  await piece.waitFor();
  expect(await contrast()).toBeGreaterThan(60);

  const tone = page.getByRole('button', { name: '影调' });
  // Earlier tests may have left the panel open, and a click would then close it.
  if ((await tone.getAttribute('aria-expanded')) === 'false') await tone.click();
  const slider = (await page.getByRole('slider', { name: '曝光' }).boundingBox())!;
  await page.mouse.move(slider.x + 0.5 * slider.width, slider.y + slider.height / 2);
  await page.mouse.down();
  // Looked for in every frame: once the hand rests, the next piece is soon there.
  const isGone = page.waitForFunction(() => !document.querySelector('canvas.inspect'));
  await page.mouse.move(slider.x + 0.6 * slider.width, slider.y + slider.height / 2);
  // The button is still down here: the sharp piece must go while the slider is being dragged, and
  // it is awaited again only after the release.
  await isGone;
  await page.mouse.up();
  await piece.waitFor();
});

test('the photo comes back when the graphics process has ended', async () => {
  // Listens before the process is killed, or the event could be missed. The listener captures,
  // since this event does not bubble up from the canvas to the window. Without void, evaluate
  // would wait for the promise and never reach the kill.
  await page.evaluate(
    "void (window.lost = new Promise((resolve) => addEventListener('contextlost', resolve, true)))",
  );
  killChild(app, 'type=gpu-process');
  // The empty step drops the event, so nothing has to be carried from the page to the test.
  await page.evaluate('window.lost.then(() => {})');
  // An empty canvas reads 0, while the darker stripes of the open photo are 64 in the file.
  await expect.poll(() => greyAt('效果图', 0.25)).toBeGreaterThan(0x20);
});
