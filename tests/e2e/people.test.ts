import { mkdir, readFile, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { PersistedPhotoEdit } from '#shared/photo-edit-types';
import { launchApp, removeDataDir, type LaunchedApp } from '../support/app';
import { drawPortrait } from '../support/portrait';

let app: LaunchedApp;

beforeAll(async () => {
  app = await launchApp({ signedIn: true });
});

afterAll(async () => {
  await app?.quit();
  await removeDataDir(app.dataDir);
});

test('the face in a photo is found by itself, where it is, and kept with the edit', async () => {
  const folder = join(app.dataDir, 'photos');
  await mkdir(folder);
  const path = join(folder, 'a.jpg');
  await drawPortrait({ width: 1500, height: 1000, x: 900, y: 420 }).jpeg().toFile(path);
  app.desktop.openFiles = () => [path];
  await app.page.getByRole('button', { name: '打开照片' }).first().click();

  const edits = join(app.dataDir, 'photo-edits');
  const faces = async () => {
    const [file] = await readdir(edits).catch(() => []);
    const text = file?.endsWith('.json') ? await readFile(join(edits, file), 'utf8') : '{}';
    return (JSON.parse(text) as Partial<PersistedPhotoEdit>).faceGeoms ?? [];
  };
  await expect.poll(async () => (await faces()).length, { timeout: 50_000 }).toBe(1);
  const [{ centerX, chinY, width, landmarks }] = await faces();
  expect(landmarks).toHaveLength(2 * 478);
  expect([centerX, chinY, width].map((value) => Math.round(10 * value))).toEqual([6, 6, 2]);
});
