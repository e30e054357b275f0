import { copyFile, mkdir, readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import type { BatchExportRequest, BatchExportSummary } from '#shared/batch-export-types';
import { killChild, launchApp, removeDataDir, type LaunchedApp } from '../support/app';

/** Answers the summary; `window.finished` counts the photos meanwhile. */
const startBatch = ({ page }: LaunchedApp, request: BatchExportRequest) =>
  page.evaluate(async (batch) => {
    const counted = window as unknown as { finished: number };
    counted.finished = 0;
    api.batchExport.onProgress(() => counted.finished++);
    return api.batchExport.start(batch);
  }, request) as Promise<BatchExportSummary>;
const firstPhotoFinished = ({ page }: LaunchedApp) =>
  page.waitForFunction(() => (window as unknown as { finished: number }).finished > 0);

test('neither the end of a decoder nor that of the application leaves a broken file or a wrong summary', async () => {
  const first = await launchApp({ signedIn: true });
  const { dataDir } = first;
  const folder = join(dataDir, 'photos');
  const destDir = join(dataDir, '导出');
  await mkdir(folder);
  // Too many to be done by the time that the application hears of its end.
  const many = Array.from({ length: 80 }, (_, i) => join(folder, `${i}.jpg`));
  const sourcePaths = many.slice(0, 8);
  const noise = { type: 'gaussian', mean: 128, sigma: 30 } as const;
  await sharp({ create: { width: 2000, height: 1500, channels: 3, background: '#000', noise } })
    .jpeg()
    .toFile(many[0]);
  for (const path of many.slice(1)) await copyFile(many[0], path);
  const request: BatchExportRequest = {
    jobId: 'batch',
    sourcePaths,
    mode: 'perPhotoEdits',
    format: 'jpeg',
    quality: 90,
    alsoExportClean: false,
    destDir,
  };
  const abandoned = async () => (await readdir(destDir)).filter((name) => name.endsWith('.tmp'));
  const exported = async () => (await readdir(destDir)).filter((name) => name.endsWith('.jpg'));

  const running = startBatch(first, request);
  await firstPhotoFinished(first);
  killChild(first, 'source-decoder-worker');
  const summary = await running;
  expect(summary).toMatchObject({ total: 8, succeeded: 8, cancelled: false });
  expect(await exported()).toHaveLength(8);

  const lost = startBatch(first, request).catch(() => null);
  await firstPhotoFinished(first);
  await first.kill();
  await lost;

  const second = await launchApp({ dataDir });
  const again = await startBatch(second, request);
  expect(again).toMatchObject({ succeeded: 8, failed: 0 });
  for (const name of await exported()) await sharp(join(destDir, name), { failOn: 'warning' }).stats();
  expect(await abandoned()).toEqual([]);

  const before = (await exported()).length;
  const left = startBatch(second, { ...request, sourcePaths: many }).catch(() => null);
  await firstPhotoFinished(second);
  await second.quit();
  await left;
  const told = JSON.parse(await readFile(join(destDir, 'pellux-batch-summary.json'), 'utf8'));
  expect(told).toMatchObject({ cancelled: true, total: 80, failed: 0 });
  expect((await exported()).length).toBe(before + told.succeeded);
  expect(await abandoned()).toEqual([]);
  await removeDataDir(dataDir);
});
