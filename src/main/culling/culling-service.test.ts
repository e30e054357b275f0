import { mkdtemp, rm, stat, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { DEFAULT_CULLING_CONFIG, type CullingConfig, type CullingProgress } from '#shared/culling-types';
import { drawPortrait } from '../../../tests/support/portrait';
import { setCullingCacheDir } from './analysis-cache';
import {
  cancelCulling,
  fallbackDHash,
  pauseCulling,
  resumeCulling,
  runCullingJob,
  type CullingSender,
} from './culling-service';
import { hammingDistance } from './quality-metrics';

const MTIME = new Date('2026-06-01');
let folder: string;
let paths: string[];

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'pellux-culling-'));
  paths = await Promise.all(
    Array.from({ length: 12 }, async (_, index) => {
      const path = join(folder, `${index}.jpg`);
      const noise = { type: 'gaussian' as const, mean: 128, sigma: 40 };
      await sharp({ create: { width: 160, height: 120, channels: 3, background: '#000', noise } }).toFile(
        path,
      );
      await utimes(path, MTIME, MTIME);
      return path;
    }),
  );
});
afterAll(async () => {
  setCullingCacheDir(null);
  await rm(folder, { recursive: true });
});

function start(
  files: string[],
  config: Partial<CullingConfig> = {},
  onProgress = (_: CullingProgress) => {},
) {
  const sender: CullingSender = {
    send: (channel: string, payload: unknown) =>
      channel === 'culling:progress' && onProgress(payload as CullingProgress),
    isDestroyed: () => false,
  };
  const photos = files.map((path, index) => ({ id: path, path, name: path, mtimeMs: 10_800_000 * index }));
  return runCullingJob(sender, {
    runId: 'run',
    photos,
    config: { ...DEFAULT_CULLING_CONFIG, engineMode: 'rules', ...config },
  });
}

test('photos that can not be read neither end the run nor get into a bucket', async () => {
  const broken = join(folder, 'broken.jpg');
  await writeFile(broken, 'no picture');
  const told: CullingProgress[] = [];
  const { state, decisions, groups, buckets } = await start(
    [broken, '/nowhere/b.jpg', paths[0]],
    { useAnalysisCache: false },
    (progress) => told.push(progress),
  );
  expect(state).toBe('completed');
  expect(decisions.map(({ metrics }) => metrics.blur === 50)).toEqual([true, true, false]);
  expect(groups).toEqual([]);
  expect(buckets.aiPick).toEqual([paths[0]]);
  expect(told.at(-1)).toMatchObject({
    state: 'completed',
    done: 3,
    total: 3,
    message: '分析完成，2 张无法读取',
  });
});

test('of a burst, the crisp frame is the pick, however far off the focus of the others was', async () => {
  const frames = await Promise.all(
    [40, 0.3, 60].map(async (blur, index) => {
      const path = join(folder, `burst-${index}.jpg`);
      const moment = { IFD2: { DateTimeOriginal: `2026:06:01 12:00:0${index}` } };
      await sharp(await drawPortrait().png().toBuffer())
        .blur(blur)
        .withExif(moment)
        .toFile(path);
      return path;
    }),
  );
  for (const list of [frames, frames.toReversed()]) {
    const { groups, buckets } = await start(list, { useAnalysisCache: false });
    expect(groups.map(({ photoIds }) => photoIds.length)).toEqual([3]);
    expect(buckets.aiPick).toEqual([frames[1]]);
  }
});

test('a second run comes from the cache, and one with other settings needs no photo any more', async () => {
  setCullingCacheDir(join(folder, 'cache'));
  const first = await start(paths);
  expect(first).toMatchObject({ cacheHits: 0, cacheMisses: 12 });
  expect(await start(paths)).toEqual({
    ...first,
    cacheHits: 12,
    cacheMisses: 0,
    elapsedMs: expect.any(Number),
  });
  await writeFile(paths[3], Buffer.alloc((await stat(paths[3])).size));
  await utimes(paths[3], MTIME, MTIME);
  const other = await start(paths, { scene: 'wedding', sensitivity: 'high' });
  expect(other).toMatchObject({ cacheHits: 0, cacheMisses: 12 });
  expect(other.decisions[3].metrics.blur).toBe(first.decisions[3].metrics.blur);
});

test.each([
  ['goes on', resumeCulling, { state: 'completed' }],
  [
    'ends when it is cancelled',
    cancelCulling,
    { state: 'cancelled', decisions: [], buckets: { aiPick: [] } },
  ],
])('a paused run lets the photos in hand end, begins no other, and %s', async (_, next, expected) => {
  const told: CullingProgress[] = [];
  const ended = start(paths, { useAnalysisCache: false }, (progress) => {
    told.push(progress);
    if (told.length === 1) pauseCulling('run');
  });
  await expect.poll(() => told.at(-1)?.state, { timeout: 60_000 }).toBe('paused');
  const { length } = told;
  next('another');
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(told).toHaveLength(length);
  next('run');
  expect(await ended).toMatchObject(expected);
});

test('no two unread photos look alike', () => {
  const hashes = Array.from({ length: 20 }, (_, i) => fallbackDHash(`/burst/photo-${i}.jpg:${i}`));
  const distances = hashes.flatMap((a, i) => hashes.slice(i + 1).map((b) => hammingDistance(a, b)));
  expect(Math.min(...distances)).toBeGreaterThan(4);
});
