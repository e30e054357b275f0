/*
 * Drives the started application through its window and checks what is kept on disk and across
 * restarts: projects, thumbnails, edits, stars and the photo list. Each test starts its own app
 * with a data folder that also holds the photos it makes, and removes that folder at the end.
 * Expected states are mostly polled, because the app shows, stores and redraws at different
 * moments. Where a test starts the app twice, the first one has to quit before the second opens
 * the same data folder.
 */
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Locator } from 'playwright-core';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { endApp, launchApp, removeDataDir, type LaunchedApp } from '../support/app';
import { launchWithPhotos } from '../support/photos';
import { button, cell, picture, type } from '../support/screen';

interface StoredProject {
  name: string;
  photoCount: number;
  photos: { id: string }[];
}

/**
 * Runs in the page, because localStorage belongs to the window and not to the test process. A key
 * that has not been written yet counts as an empty list, so polling can begin before the first
 * save.
 */
const storedProjects = ({ page }: LaunchedApp) =>
  page.evaluate(
    () => JSON.parse(localStorage.getItem('pellux-studio.projects.v1') ?? '[]') as StoredProject[],
  );

const thumbnailWidth = ({ page }: LaunchedApp, photoId: string) =>
  page.evaluate(async (id) => {
    // The time in the address makes each request a new one, so an image the page has already
    // loaded cannot answer for the thumbnail. A failed decode is swallowed on purpose: the width
    // then stays 0 and the caller's comparison fails with a number.
    const image = new Image();
    image.src = `pellux-thumb://thumb/${id}/t.jpg?pri=${Date.now()}&edge=480`;
    await image.decode().catch(() => {});
    return image.naturalWidth;
  }, photoId);

/** Red in a grey picture, near the top of an upright photo. */
const HEAD = { input: { create: { width: 300, height: 70, channels: 3, background: '#f00' } } } as const;

/**
 * Grey has equal channels, so red minus green measures how much of the red band is in view. The
 * band covers 300 × 70 of 600 × 900 pixels, about 3.9 %, which gives a difference near 10 when the
 * whole photo shows. A square cut from the middle would begin at row 150, below the band's end at
 * 130, and give about 0.
 */
async function showsHead(place: Locator): Promise<boolean> {
  const { channels } = await sharp(await place.screenshot()).stats();
  return channels[0].mean - channels[1].mean > 5;
}

/** Windows has no quotes in names. */
const WEDDING = process.platform === 'win32' ? '婚礼 一' : '婚礼 "一"';

test('a dropped folder becomes a project, and a restart finds it with its thumbnails', async () => {
  let app = await launchApp({ signedIn: true });
  const { dataDir } = app;
  const folder = join(dataDir, WEDDING);
  await mkdir(folder);
  for (const name of ['IMG_10.jpg', 'IMG_9.jpg']) {
    await sharp({ create: { width: 600, height: 900, channels: 3, background: '#505050' } })
      .composite([{ ...HEAD, left: 150, top: 60 }])
      .jpeg()
      .toFile(join(folder, name));
  }
  await app.page.getByRole('button', { name: '打开照片' }).first().waitFor();
  await app.dropFiles([folder], { x: 640, y: 700 });
  await app.page.locator('canvas').first().waitFor();
  // It is stored a moment after it shows.
  await expect
    .poll(() => storedProjects(app))
    .toMatchObject([{ name: WEDDING, photoCount: 2, photos: [{}, {}] }]);
  const [project] = await storedProjects(app);
  // The longer side, 900, is brought to the requested edge of 480, so the width becomes 600 × 480
  // / 900 = 320.
  expect(await thumbnailWidth(app, project.photos[0].id)).toBe(320);
  await expect.poll(() => showsHead(app.page.getByRole('option').first())).toBe(true);
  await app.quit();

  app = await launchApp({ dataDir });
  // The id comes from the first run. Finding it again below proves that the restart kept the
  // photo's identity and did not merely import the folder anew.
  const { id } = project.photos[0];
  await expect.poll(() => showsHead(app.page.getByRole('article').locator('img').first())).toBe(true);
  await app.page.getByText(WEDDING).first().click();
  await app.page.locator('canvas').first().waitFor();
  expect(await thumbnailWidth(app, id)).toBe(320);
  expect((await storedProjects(app))[0].photos.map((photo) => photo.id)).toContain(id);
  await app.quit();
  await removeDataDir(dataDir);
});

test('a memory card that was used again brings neither edits nor stars of before, and its old photos have theirs', async () => {
  const app = await launchApp({ signedIn: true });
  const { page, dataDir } = app;
  const folder = join(dataDir, 'card');
  await mkdir(folder);
  // Writes to the same path each time, with the same size and grey. Only the capture time and its
  // fraction of a second tell one shot from the next.
  const shoot = (time: string, fraction: string) =>
    sharp({ create: { width: 600, height: 400, channels: 3, background: '#505050' } })
      .withExif({ IFD2: { DateTimeOriginal: time, SubSecTimeOriginal: fraction } })
      .jpeg()
      .toFile(join(folder, 'IMG_0001.JPG'));
  // The number of pressed star buttons comes first, then the exposure as the text of its field:
  // four stars and exposure 20 read as [4, '20'].
  const state = async () => [
    await page.getByRole('button', { name: '星', pressed: true }).count(),
    await page.getByLabel('曝光 数值', { exact: true }).inputValue(),
  ];
  // Leaves the project and enters it again, so that the file on the card is looked at anew. The
  // tone panel is opened last because state() reads the exposure field in it.
  async function reopen() {
    await button(app, '返回主页面').click();
    await page.getByRole('article').filter({ hasText: 'card' }).click();
    await picture(app).waitFor();
    await page.getByRole('button', { name: '影调' }).click();
  }

  await shoot('2026:05:01 10:11:12', '34');
  await page.getByRole('button', { name: '打开照片' }).first().waitFor();
  await app.dropFiles([folder], { x: 640, y: 700 });
  await picture(app).waitFor();
  await button(app, '影调').click();
  await type(app, '曝光', 20);
  await button(app, '4星').click();
  // The photo has to have been looked at before another can be told from it.
  const notes = () => readdir(join(dataDir, 'photo-shots')).catch(() => []);
  await expect.poll(async () => (await notes()).length).toBe(1);

  await shoot('2026:06:20 18:00:01', '71');
  await reopen();
  await expect.poll(state).toEqual([0, '0']);
  // The first shot returns with its old time and fraction, under the name the second one has just
  // used. Its stars and exposure must come back, so they cannot have been overwritten or dropped
  // in between.
  await shoot('2026:05:01 10:11:12', '34');
  await reopen();
  await expect.poll(state).toEqual([4, '20']);
  await app.quit();
  await removeDataDir(dataDir);
});

test('a photo that another program saves while it is open shows as it is now, with its edit', async () => {
  const save = (path: string, background: string) =>
    sharp({ create: { width: 600, height: 400, channels: 3, background } })
      .jpeg()
      .toFile(path);
  const app = await launchWithPhotos(['a.jpg', 'b.jpg'], (path) => save(path, '#404040'));
  const { page, dataDir } = app;
  await button(app, '影调').click();
  await type(app, '曝光', 20);
  // One channel is enough, since the pictures here are plain grey.
  const brightness = async (place: Locator) =>
    (await sharp(await place.screenshot()).stats()).channels[0].mean;
  const thumbnail = cell(app, 'a.jpg').locator('img');
  const before = await brightness(picture(app));
  await save(join(dataDir, 'photos/a.jpg'), '#a0a0a0');
  // The file changes behind the app's back, and the focus event plays the user's return to the
  // window. The file's grey goes from 64 to 160, so a rise of more than 60 cannot come from the
  // edit, which was already in the first measurement.
  await page.evaluate(() => dispatchEvent(new Event('focus')));
  await expect.poll(() => brightness(picture(app))).toBeGreaterThan(before + 60);
  await expect.poll(() => brightness(thumbnail)).toBeGreaterThan(120);
  expect(await page.getByLabel('曝光 数值', { exact: true }).inputValue()).toBe('20');
  await endApp(app);
});

test('a star beyond the beginning of a list outlives a power cut that has damaged the list', async () => {
  let app = await launchApp({ signedIn: true });
  const { dataDir } = app;
  const folder = join(dataDir, 'shoot');
  await mkdir(folder);
  const photo = await sharp({ create: { width: 60, height: 40, channels: 3, background: '#505050' } })
    .jpeg()
    .toBuffer();
  for (let number = 1; number <= 330; number++) await writeFile(join(folder, `${number}.jpg`), photo);
  // Looks the photo up through the current app at each call, so it still works after the restart
  // has replaced that variable.
  const last = () => app.page.getByRole('option', { name: '325.jpg', exact: true });
  async function showLast() {
    await app.page.getByRole('tab', { name: '图库' }).click();
    const grid = app.page.getByRole('listbox');
    await grid.evaluate((element) => element.scrollTo(0, element.scrollHeight));
    await last().waitFor();
  }
  app.desktop.openFolder = () => folder;
  await button(app, '新建项目').first().click();
  await showLast();
  await last().click();
  await app.page.keyboard.press('5');
  await last().getByText('★★★★★').waitFor();
  await app.quit();

  const indexes = join(dataDir, 'photo-index');
  const [name] = await readdir(indexes);
  const index = await readFile(join(indexes, name));
  // Cuts the last 300 bytes off, as if the write had stopped early. This is done between quit and
  // the next start, while no running app can write the list again.
  await writeFile(join(indexes, name), index.subarray(0, -300));
  app = await launchApp({ dataDir });
  await app.page.getByRole('article').getByText('shoot').click();
  await app.page.getByText('照片列表有损坏').waitFor();
  await showLast();
  await last().getByText('★★★★★').waitFor();
  expect(await readdir(indexes)).toHaveLength(2);
  await app.quit();
  await removeDataDir(dataDir);
});
