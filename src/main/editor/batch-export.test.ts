import { setTimeout } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { runBatchExport } from './batch-export';

test('photos are opened in their order, however long the record of an edit takes to read', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const opened: string[] = [];
  const sourcePaths = ['1.jpg', '2.jpg', '3.jpg', '4.jpg'];
  const { results } = await runBatchExport({
    sourcePaths,
    destDir: 'nowhere',
    format: 'jpeg',
    quality: 90,
    async prepareItem(sourcePath) {
      if (sourcePath === '2.jpg') await setTimeout(20);
      opened.push(sourcePath);
      return { render: () => Promise.reject(new Error('no picture')), drop() {} };
    },
  });
  expect(opened).toEqual(sourcePaths);
  expect(results.map((row) => row.sourcePath)).toEqual(sourcePaths);
});
