/*
 * Checks face detection, face shaping and whitening on a drawn portrait, by reading stored edits
 * and single pixels of the result canvas. The tests share one app and must run in order: the first
 * opens the photo, and the others work on it. Each effect is measured at a place that should
 * change and at a piece of wall that should not.
 */
import { mkdir, readFile, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { PersistedPhotoEdit } from '#shared/photo-edit-types';
import { endApp, launchApp, type LaunchedApp } from '../support/app';
import { drawPortrait } from '../support/portrait';

let app: LaunchedApp;

beforeAll(async () => {
  app = await launchApp({ signedIn: true });
});

afterAll(() => endApp(app));

test('the face in a photo is found by itself, where it is, and kept with the edit', async () => {
  const folder = join(app.dataDir, 'photos');
  await mkdir(folder);
  const path = join(folder, 'a.jpg');
  await drawPortrait({ width: 1500, height: 1000, x: 900, y: 420 }).jpeg().toFile(path);
  app.desktop.openFiles = () => [path];
  await app.page.getByRole('button', { name: '打开照片' }).first().click();

  const edits = join(app.dataDir, 'photo-edits');
  // No folder, no file yet, or a first entry that is not JSON all give an empty list, so the poll
  // goes on instead of failing.
  const faces = async () => {
    const [file] = await readdir(edits).catch(() => []);
    const text = file?.endsWith('.json') ? await readFile(join(edits, file), 'utf8') : '{}';
    return (JSON.parse(text) as Partial<PersistedPhotoEdit>).faceGeoms ?? [];
  };
  await expect.poll(async () => (await faces()).length).toBe(1);
  const [{ centerX, chinY, width, landmarks }] = await faces();
  expect(landmarks).toHaveLength(2 * 478);
  // Compared in tenths of the photo, which leaves the detector some room. The portrait is drawn at
  // x = 900 of 1500, so its centre is 0.6 and rounds to 6.
  expect([centerX, chinY, width].map((value) => Math.round(10 * value))).toEqual([6, 6, 2]);
});

test('the face gets another shape, for the chosen person, and nothing else moves', async () => {
  const { page } = app;
  /** How light the picture is at a place of the photo. */
  const light = (x: number, y: number) =>
    page.evaluate(
      ([left, top]) => {
        const canvas = document.querySelector<HTMLCanvasElement>('[aria-label="效果图"] canvas')!;
        // The places are given in pixels of the 1500 × 1000 photo and scaled to the canvas, whose
        // size may differ. On a canvas 750 wide, x = 764 is read at 382.
        const { width, height } = canvas;
        const pixel = canvas
          .getContext('2d')!
          .getImageData((left * width) / 1500, (top * height) / 1000, 1, 1);
        return pixel.data[0] + pixel.data[1] + pixel.data[2];
      },
      [x, y],
    );
  // The cheek point lies close to the edge of the face, with much darker hair beside it. When the
  // face gets slimmer, the hair moves over this point and its light drops by more than 100.
  const [cheek, hair, wall] = [await light(764, 470), await light(742, 400), await light(300, 470)];
  expect(cheek - hair).toBeGreaterThan(150);

  await page.getByRole('tab', { name: '人像美化' }).click();
  await page.getByRole('radio', { name: '单人' }).click();
  await page.getByRole('button', { name: '脸型', exact: true }).click();
  await page.getByRole('slider', { name: '瘦脸，双击归零' }).press('End');
  await expect.poll(() => light(764, 470)).toBeLessThan(cheek - 100);
  expect(await light(300, 470)).toBe(wall);

  await page.getByRole('button', { name: '显示人脸识别框并改标' }).click();
  await page.locator('.face-box').click();
  await page.getByText('第 1 张脸改为').waitFor();
  await page.getByRole('button', { name: '无', exact: true }).click();
  // With the face assigned to nobody, the shape set for the single person no longer applies, and
  // the pixel returns to exactly its first value.
  await expect.poll(() => light(764, 470)).toBe(cheek);
});

test('whitening lightens the face on show, and nothing beside it', async () => {
  const { page } = app;
  const canvas = page.locator('[aria-label="效果图"] canvas');
  /** The green of the forehead and of the wall. */
  const look = () =>
    canvas.evaluate((element) => {
      const { width, height } = element as HTMLCanvasElement;
      const pixels = (element as HTMLCanvasElement).getContext('2d')!;
      // Shares of the canvas: in the 1500 × 1000 photo they are the points (900, 310) and (150,
      // 200).
      return [
        [0.6, 0.31],
        [0.1, 0.2],
      ].map(([x, y]) => pixels.getImageData(Math.round(x * width), Math.round(y * height), 1, 1).data[1]);
    });
  const [skin, wall] = await look();
  await page.getByRole('tab', { name: '人像美化' }).click();
  await page.getByRole('button', { name: '全身美白 / 红润' }).click();
  const field = page.getByLabel('全身美白 数值');
  await field.fill('100');
  await field.press('Enter');
  await expect.poll(async () => (await look())[0]).toBeGreaterThan(skin + 10);
  // Read after the skin has become lighter, so the effect is already in the picture when the wall
  // is compared.
  expect((await look())[1]).toBe(wall);
});
