import { mkdtempSync, readdirSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, test } from 'vitest';
import type { MattePlane } from '#shared/matte-types';
import { matteCacheKey } from './matte-cache';
import * as disk from './matte-disk-cache';

const folder = mkdtempSync(join(tmpdir(), 'pellux-mattes-'));
afterAll(() => rmSync(folder, { recursive: true }));
beforeEach(() => {
  for (const name of readdirSync(folder)) rmSync(join(folder, name));
  disk.configureMatteDiskCache(folder);
});

const keyOf = (sourcePath: string) =>
  matteCacheKey({
    ...{ sourcePath, rawSource: 'embedded', rawWbMode: 'as_shot', lensCorrect: true, denoiseMode: 'off' },
    ...{ wbTemperature: 0, wbTint: 0, fileTag: '1000:8' },
  });
const plane = (value: number) => new Float32Array([value]);
const sky: MattePlane = { data: new Float32Array([0, 1, 0.25, 1.7]), width: 2, height: 2 };

test('what a model found comes back, for the same photo and model alone', async () => {
  const key = keyOf('/photos/a|b.jpg');
  await disk.writeDiskFinding('sky', key, 'sky.onnx', sky);
  const read = (await disk.readDiskGrid('sky', key, 'sky.onnx'))!;
  expect([read.width, read.height]).toEqual([2, 2]);
  expect([...read.data].map((value) => value.toFixed(2))).toEqual(['0.00', '1.00', '0.25', '1.00']);
  await disk.writeDiskFinding('parts', key, 'sky.onnx', null);
  expect(await disk.readDiskFinding('parts', key, 'sky.onnx')).toBeNull();
  const planes = { clothing: plane(1), upper: plane(0.5), lower: plane(0.25), width: 1, height: 1 };
  expect(await disk.readDiskClothing(key, 'schp.onnx')).toBeNull();
  await disk.writeDiskClothing(key, 'schp.onnx', { ...planes, source: 'schp' });
  const { clothing, upper, source } = (await disk.readDiskClothing(key, 'schp.onnx'))!;
  expect([clothing[0], upper[0].toFixed(1), source]).toEqual([1, '0.5', 'schp']);
  const others = [
    ['sky', key, 'sky.v2.onnx'],
    ['sky', keyOf('/photos/a'), 'sky.onnx'],
  ] as const;
  for (const [kind, photo, model] of others)
    expect(await disk.readDiskFinding(kind, photo, model)).toBeUndefined();
});

test('a damaged file counts as missing, and without a folder nothing is kept', async () => {
  const key = keyOf('/photos/a.jpg');
  const damages = [
    (file: string) => truncateSync(file, 20),
    (file: string) => writeFileSync(file, readFileSync(file).fill(0, 30)),
    // In the middle of the plane, where nothing else would tell.
    (file: string) =>
      writeFileSync(
        file,
        readFileSync(file).map((byte) => (byte === 64 ? 65 : byte)),
      ),
  ];
  for (const damage of damages) {
    await disk.writeDiskFinding('sky', key, 'sky.onnx', sky);
    expect(await disk.readDiskFinding('sky', key, 'sky.onnx')).toBeDefined();
    damage(join(folder, readdirSync(folder)[0]));
    expect(await disk.readDiskFinding('sky', key, 'sky.onnx')).toBeUndefined();
  }
  disk.configureMatteDiskCache(null);
  await disk.writeDiskFinding('sky', key, 'sky.v2.onnx', sky);
  expect(readdirSync(folder)).toHaveLength(1);
});

test('keys of any form are kept, and cleared by what they begin with', async () => {
  await disk.writeDiskFinding('sky', '/photos/a.jpg|embedded', 'sky.onnx', sky);
  await disk.writeDiskFinding('sky', 'photo-a', 'sky.onnx', sky);
  expect(await disk.readDiskGrid('sky', 'photo-a', 'sky.onnx')).not.toBeNull();
  expect(await disk.deleteDiskMattesForSourcePath('/photos/a.jpg')).toBe(1);
});

test('clearing a photo takes all of its own, and no others', async () => {
  const [a, b] = ['/photos/a.jpg', '/photos/b.jpg'].map(keyOf);
  for (const kind of ['sky', 'parts']) await disk.writeDiskFinding(kind, a, 'model', sky);
  await disk.writeDiskFinding('sky', b, 'model', sky);
  expect(await disk.deleteDiskMattesForSourcePath('/photos/a')).toBe(0);
  expect(await disk.deleteDiskMattesForSourcePath('/photos/a.jpg')).toBe(2);
  expect(await disk.readDiskFinding('sky', a, 'model')).toBeUndefined();
  expect(await disk.readDiskFinding('sky', b, 'model')).toBeDefined();
});
