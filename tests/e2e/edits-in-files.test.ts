import { existsSync } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { localOriginalName } from '#shared/album-photo-names';
import type { BatchExportSummary } from '#shared/batch-export-types';
import { shareAlbum, startTestService, type TestService } from '../support/album-service';
import { endApp, type LaunchedApp } from '../support/app';
import { drag } from '../support/drag';
import { machineOf } from '../support/machine';
import { PICTURE } from '../support/pictures';
import { drawPortrait } from '../support/portrait';
import { apart, button, cell, closed, offFrom, seen, slider, tab, type Seen } from '../support/screen';

/** Where the colours of a picture and its file differ most, in eight-bit steps. */
const ALIKE = 9;

/** What is done to each photo before the hand goes on with the next one. */
const EDITS = {
  confirmed: async () => {
    await tab(app, '裁剪旋转').click();
    await pullCorner();
    await button(app, '完成裁剪').click();
  },
  again: async () => {
    await EDITS.confirmed();
    await tab(app, '裁剪旋转').click();
    await level(6, 'ArrowRight');
  },
  levelled: async () => {
    await tab(app, '裁剪旋转').click();
    await level(6, 'Shift+ArrowRight');
  },
  turned: async () => {
    await tab(app, '裁剪旋转').click();
    await button(app, '↻ 90°').click();
    await pullCorner();
  },
  couple: async () => {
    await findFaces();
    await app.page.getByRole('radio', { name: '单人' }).click();
    await button(app, '脸型').click();
    await slider(app, '瘦脸').press('End');
  },
  open: async () => {
    await tab(app, '裁剪旋转').click();
    await pullCorner();
  },
};
type Edited = keyof typeof EDITS;
const EDITED = Object.keys(EDITS) as Edited[];
/** They get another one's edit: that couple a moment later, and a photo that was never open. */
const SYNCED = ['coupleLater', 'neverOpen'] as const;
const NAMES = [...EDITED, ...SYNCED];
type Name = (typeof NAMES)[number];

let app: LaunchedApp;
let service: TestService;
/** Where the album's finished photos are written. */
let finished: string;
/** How the album calls them. */
const called = {} as Record<Name, string>;

async function findFaces() {
  await tab(app, '人像美化').click();
  await button(app, '显示人脸识别框并改标').click();
  await app.page.locator('.face-box').nth(1).waitFor();
}

async function pullCorner() {
  const corner = app.page.getByRole('button', { name: /^右下角/ });
  const place = async () => JSON.stringify(await corner.boundingBox());
  // The picture before may still be there.
  await expect
    .poll(async () => {
      const before = await place();
      await app.page.waitForTimeout(300);
      return before === (await place());
    })
    .toBe(true);
  const { x, y } = (await corner.boundingBox())!;
  await drag(app.page, { x: x + 7, y: y + 7 }, { x: x - 120, y: y - 60 });
}

async function level(presses: number, key: string) {
  const control = app.page.getByRole('slider', { name: '水平旋转', exact: true });
  for (let press = 0; press < presses; press++) await control.press(key);
}

/** The wider face has the first number: after a step, that is the other person. */
async function drawCouple(...widths: [number, number]) {
  const people = await Promise.all(
    widths.map(async (width, index) => {
      const person = await drawPortrait({ width: 750, height: 1000, x: 375, y: 420 }).png().toBuffer();
      return { input: await sharp(person).resize(width).toBuffer(), left: 750 * index, top: 0 };
    }),
  );
  return sharp({ create: { width: 1500, height: 1000, channels: 3, background: '#7d8a94' } }).composite(
    people,
  );
}

beforeAll(async () => {
  service = await startTestService();
  const studio = await machineOf(service, '13800138000');
  const albumId = await shareAlbum(studio.user);
  const folder = await studio.dataDir;
  for (const name of NAMES) {
    const photo =
      name === 'couple'
        ? await drawCouple(750, 700)
        : name === 'coupleLater'
          ? await drawCouple(700, 750)
          : sharp(PICTURE);
    const path = join(folder, `${name}.jpg`);
    await photo.jpeg({ quality: 95 }).toFile(path);
    called[name] = localOriginalName(await service.addOriginal(albumId, path, `${name}.jpg`), `${name}.jpg`);
  }
  finished = join(folder, 'Pictures/Orvane Tavio', `婚礼 (${albumId}) 修后图`);
  app = await studio.start();
  await openAlbum();
});

async function openAlbum() {
  await app.page.getByText('婚礼', { exact: true }).click();
  await tab(app, '照片管理').click();
  for (const name of NAMES) await cell(app, called[name]).waitFor();
  await tab(app, '精修').click();
}

afterAll(async () => {
  await endApp(app);
  await service.close();
});

async function open(name: Name) {
  await cell(app, called[name]).click();
  await expect.poll(() => button(app, '预设').isEnabled()).toBe(true);
}

async function choose(names: readonly Name[]) {
  if (await button(app, '清除').isEnabled()) await button(app, '清除').click();
  for (const name of names) {
    await cell(app, called[name]).hover();
    await cell(app, called[name]).click({ position: { x: 12, y: 12 } });
  }
}

/** Answers each photo's file. */
async function exportBatch(names: readonly Name[], folder: string, mode = '各用自己的调整') {
  await choose(names);
  await button(app, '批量导出').click();
  await app.page.getByRole('radio', { name: mode }).click();
  app.desktop.openFolder = () => folder;
  await button(app, '开始导出').click();
  await app.page.getByText(`完成：成功 ${names.length} 张`, { exact: true }).waitFor();
  await button(app, '完成').click();
  const summary = await readFile(join(folder, 'pellux-batch-summary.json'), 'utf8');
  const { results } = JSON.parse(summary) as BatchExportSummary;
  return new Map(
    results.map((row) => [basename(row.sourcePath), row.status === 'success' ? row.destPath : '']),
  );
}

/** As the screen shows it once it rests, with no tool open. */
async function look(name: Name): Promise<Seen> {
  await open(name);
  await tab(app, '色彩调节').click();
  let before = await seen(app);
  await expect
    .poll(async () => {
      const last = before;
      await app.page.waitForTimeout(700);
      before = await seen(app);
      return apart(last, before);
    })
    .toBeLessThan(2);
  return before;
}

const files = (): Promise<string[]> => readdir(finished).catch(() => []);
async function newFile(work: () => Promise<unknown>) {
  const known = await files();
  await work();
  const fresh = async () =>
    (await files()).filter((file) => /^[^.].*\.jpg$/.test(file) && !known.includes(file));
  await expect.poll(fresh).toHaveLength(1);
  return join(finished, (await fresh())[0]);
}

/** From the photo that is open. */
async function sync(to: Name, more: readonly string[] = []) {
  await choose([to]);
  await app.page.keyboard.press('Control+Shift+c');
  const dialog = app.page.getByRole('dialog', { name: '同步到选中图片' });
  for (const category of more) await dialog.getByRole('checkbox', { name: category }).click();
  await dialog.getByRole('button', { name: '同步到选中' }).click();
  await closed(app);
  await button(app, '清除').click();
}

/** How far the left and the right half of the picture have changed. */
const changes = (one: Seen, other: Seen) =>
  [0, 1].map((half) =>
    Math.max(
      ...one.colours.map((value, index) =>
        Math.floor(index / 3 / 8) % 2 === half ? Math.abs(value - other.colours[index]) : 0,
      ),
    ),
  );

test('whatever way a photo takes into a file, it is the one on the screen', async () => {
  const { page, dataDir, desktop } = app;
  const off: Record<string, number> = {};
  const compare = async (name: Name, way: string, shown: Seen, file: string) =>
    // On Windows, the codec library can't open what has just got its name.
    void (off[`${name}, ${way}`] = await offFrom(shown, await readFile(file)));

  // Its faces are known before it gets the edit.
  await open('coupleLater');
  await findFaces();
  const before = await look('coupleLater');
  for (const name of EDITED) {
    await open(name);
    await EDITS[name]();
  }
  // The crop tool is still open.
  const batch = await exportBatch(EDITED, join(dataDir, 'batch'));
  await button(app, '清除').click();
  const shown = new Map<Name, Seen>();
  for (const name of EDITED) {
    const picture = await look(name);
    shown.set(name, picture);
    expect(await offFrom(picture, join(dataDir, `${name}.jpg`)), name).toBeGreaterThan(2 * ALIKE);
    await compare(name, 'batch', picture, batch.get(called[name])!);

    const single = join(dataDir, `single ${name}.jpg`);
    desktop.saveFile = () => single;
    await button(app, '导出').click();
    await page.getByRole('dialog').getByRole('button', { name: '导出', exact: true }).click();
    await expect.poll(() => existsSync(single)).toBe(true);
    await page.keyboard.press('Escape');
    await closed(app);
    await compare(name, 'single', picture, single);

    const sent = await newFile(() => page.keyboard.press('Control+Enter'));
    await compare(name, 'the album’s key', picture, sent);
  }

  await open('couple');
  const likeCouple = await exportBatch(['coupleLater'], join(dataDir, 'like couple'), '应用当前编辑参数');
  await sync('coupleLater');
  await open('again');
  await sync('neverOpen', ['裁剪旋转']);
  const synced = await exportBatch(SYNCED, join(dataDir, 'synced'));
  await button(app, '清除').click();
  for (const name of SYNCED) {
    shown.set(name, await look(name));
    await compare(name, 'sync and batch', shown.get(name)!, synced.get(called[name])!);
  }
  const later = shown.get('coupleLater')!;
  await compare('coupleLater', 'another one’s edit', later, likeCouple.get(called.coupleLater)!);
  const [left, right] = changes(before, later);
  expect([left > ALIKE, right < ALIKE], 'the same person').toEqual([true, true]);

  await page.reload();
  await openAlbum();
  const again = await exportBatch(NAMES, join(dataDir, 'again'));
  for (const name of NAMES) await compare(name, 'a restart', shown.get(name)!, again.get(called[name])!);

  expect(Object.entries(off).filter(([, levels]) => levels > ALIKE)).toEqual([]);
});
