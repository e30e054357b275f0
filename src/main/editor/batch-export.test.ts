/*
 * Runs whole batches into a fresh temporary folder and checks the order of photos, the bookkeeping
 * and the stop on request. The callbacks hand over tiny pixel arrays or reject, so no source photo
 * has to exist, while the folder's listing shows what was written. Both ways to supply photos are
 * used: prepareItem, which reads ahead, and renderItem, which doesn't.
 */
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { runBatchExport } from './batch-export';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'pellux-batch-'));
  // A failed photo is logged by the batch, which would clutter the test's output.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => rmSync(folder, { recursive: true }));

test('photos are opened in their order, however long the record of an edit takes to read', async () => {
  const opened: string[] = [];
  const sourcePaths = ['1.jpg', '2.jpg', '3.jpg', '4.jpg'];
  const { results } = await runBatchExport({
    sourcePaths,
    destDir: folder,
    format: 'jpeg',
    quality: 90,
    async prepareItem(sourcePath) {
      // Photo 3 is queued while 2 is still being read; without waiting for 2 it would be opened
      // first.
      if (sourcePath === '2.jpg') await setTimeout(20);
      opened.push(sourcePath);
      // Every photo ends as an error row, so only the order counts here.
      return { render: () => Promise.reject(new Error('no picture')), drop() {} };
    },
  });
  expect(opened).toEqual(sourcePaths);
  expect(results.map((row) => row.sourcePath)).toEqual(sourcePaths);
});

test('photos are rendered one by one, each told when it is written, and a failure costs only its own', async () => {
  const events: object[] = [];
  const summary = await runBatchExport({
    sourcePaths: ['/photos/a.jpg', '/photos/b.jpg', '/photos/c.jpg', '/others/a.jpg'],
    destDir: folder,
    format: 'png',
    quality: 90,
    async renderItem(sourcePath) {
      if (sourcePath === '/photos/b.jpg') throw new Error('boom');
      const warnings = sourcePath === '/photos/c.jpg' ? ['no face'] : [];
      return { width: 2, height: 1, pixels: new Uint8ClampedArray(8).fill(255), warnings };
    },
    onProgress: (event) => events.push(event),
  });
  expect(events).toMatchObject([
    { completed: 1, total: 4, status: 'success', sourcePath: '/photos/a.jpg' },
    { completed: 2, total: 4, status: 'error', sourcePath: '/photos/b.jpg' },
    { completed: 3, total: 4, status: 'success', sourcePath: '/photos/c.jpg' },
    { completed: 4, total: 4, status: 'success', sourcePath: '/others/a.jpg' },
  ]);
  expect(summary).toMatchObject({ total: 4, succeeded: 3, failed: 1, warned: 1, cancelled: false });
  expect(summary.results[1]).toMatchObject({ error: expect.stringContaining('boom') as string });
  // Both photos named a.jpg go to one folder, so the later one gets a number; the failed b leaves
  // no file.
  expect(readdirSync(folder).sort()).toEqual(['a-2.png', 'a.png', 'c.png']);
});

test('a cancelled batch starts no further photo', async () => {
  let completed = 0;
  const renderItem = vi.fn(async () => ({ width: 1, height: 1, pixels: new Uint8ClampedArray(4) }));
  const summary = await runBatchExport({
    sourcePaths: Array.from({ length: 10 }, (_, index) => `/photos/${index}.jpg`),
    destDir: folder,
    format: 'png',
    quality: 90,
    renderItem,
    onProgress: (event) => (completed = event.completed),
    // Without reading ahead, the third file is finished before this is asked for the fourth photo,
    // so the count is up to date.
    isCancelled: () => completed === 3,
  });
  expect(summary).toMatchObject({ total: 10, succeeded: 3, cancelled: true });
  expect(summary.results).toHaveLength(3);
  expect(renderItem).toHaveBeenCalledTimes(3);
});
