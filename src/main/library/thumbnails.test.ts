import { mkdtemp, readdir, rename, rm, stat, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import sharp from 'sharp';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { writeDng } from '../../../tests/support/dng';
import { PhotoThumbRegistry } from './photo-thumb-registry';
import { serveThumbnails } from './thumb-protocol';
import { trimFolder } from './trim-folder';
import {
  getThumbnailPath,
  setOsThumbnailProvider,
  THUMB_MAX_CONCURRENT,
  THUMB_MAX_WAITING,
  ThumbQueueOverflowError,
} from './thumbnails';

const onRead = vi.hoisted(() => vi.fn());
vi.mock('./thumb-queue', async (importOriginal) => {
  const queue = await importOriginal<typeof import('./thumb-queue')>();
  const runInThumbQueue: typeof queue.runInThumbQueue = (work, ...rest) =>
    queue.runInThumbQueue((tellQueue) => work(() => (onRead(), tellQueue())), ...rest);
  return { ...queue, runInThumbQueue };
});

let folder: string;
let cache: string;
let source: string;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'pellux-thumb-'));
  cache = join(folder, 'cache');
  // Its name lies: phones do so.
  source = join(folder, 'source.png');
  await picture(800, 600).toFile(source);
});
afterEach(async () => {
  setOsThumbnailProvider(null);
  await rm(folder, { recursive: true });
});

const picture = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 3, background: '#a05030' } }).jpeg();
const sizeOf = async (path: string) => {
  const { width, height } = await sharp(path).metadata();
  return [width, height];
};

test('each size is made once and kept while the photo stays the same', async () => {
  const { mtimeMs } = await stat(source);
  const paths = await Promise.all([1, 2, 3].map(() => getThumbnailPath(cache, 'a', source, mtimeMs)));
  expect(new Set(paths)).toEqual(new Set([join(cache, 'a.jpg')]));
  expect(await sizeOf(paths[0])).toEqual([480, 360]);
  const made = await stat(paths[0]);

  const larger = await getThumbnailPath(cache, 'a', source, mtimeMs, 0, 640);
  expect(await sizeOf(larger)).toEqual([640, 480]);
  await getThumbnailPath(cache, 'a', source, mtimeMs);
  expect((await stat(paths[0])).mtimeMs).toBe(made.mtimeMs);
  expect(await readdir(cache)).toEqual(['a.e640.q82.v1.jpg', 'a.jpg']);

  await getThumbnailPath(cache, 'a', source, made.mtimeMs + 1000);
  expect((await stat(paths[0])).mtimeMs).toBeGreaterThan(made.mtimeMs);
});

test('the cache loses what was shown longest ago', async () => {
  const names = ['a', 'b', 'c'];
  const { mtimeMs } = await stat(source);
  for (const [age, name] of names.entries()) {
    const path = await getThumbnailPath(cache, name, source, mtimeMs);
    const { mtime } = await stat(path);
    await utimes(path, new Date(Date.now() - (10 - age) * 86_400_000), mtime);
  }
  await getThumbnailPath(cache, 'a', source, mtimeMs);
  const { size } = await stat(join(cache, 'a.jpg'));
  await trimFolder(cache, 2 * size);
  expect(await readdir(cache)).toEqual(['a.jpg', 'c.jpg']);
});

test('a photo from a camera whose clock runs ahead is not drawn again at each request', async () => {
  const nextYear = new Date(Date.now() + 365 * 86_400_000);
  await utimes(source, nextYear, nextYear);
  const { mtimeMs } = await stat(source);
  const path = await getThumbnailPath(cache, 'a', source, mtimeMs);
  const { ino } = await stat(path);
  await getThumbnailPath(cache, 'a', source, mtimeMs);
  expect((await stat(path)).ino).toBe(ino);
});

test("an icon of the file's type is no thumbnail, neither from the system nor from the cache", async () => {
  const icon = await picture(512, 512).toBuffer();
  setOsThumbnailProvider(async () => icon);
  await getThumbnailPath(cache, 'other', source, 0);
  await writeFile(join(cache, 'a.jpg'), icon);
  expect(await sizeOf(await getThumbnailPath(cache, 'a', source, 0))).toEqual([480, 360]);
});

test('a RAW photo shows upright, whether its camera has left a picture in it or not', async () => {
  const raw = join(folder, 'a.DNG');
  const [width, height] = [640, 480];
  const rgb = await sharp({ create: { width, height, channels: 3, background: '#a05030' } })
    .raw()
    .toBuffer();
  const preview = { jpeg: await picture(width, height).toBuffer(), width, height };
  await writeDng(raw, { width, height, rgb }, { orientation: 6, preview });
  expect(await sizeOf(await getThumbnailPath(cache, 'with', raw, 0))).toEqual([360, 480]);
  await writeDng(raw, { width, height, rgb }, { orientation: 6 });
  expect(await sizeOf(await getThumbnailPath(cache, 'without', raw, 0))).toEqual([360, 480]);
});

test('the queue hears when a photo of any kind is read, and does not take its decoding for a silent drive', async () => {
  const rgb = new Uint8Array(3 * 640 * 480);
  const preview = { jpeg: await picture(640, 480).toBuffer(), width: 640, height: 480 };
  await writeDng(join(folder, 'with.dng'), { width: 640, height: 480, rgb }, { preview });
  await writeDng(join(folder, 'without.dng'), { width: 640, height: 480, rgb });
  const heic = join(import.meta.dirname, '../../../tests/fixtures/turned-p3.heic');
  for (const path of [source, heic, join(folder, 'with.dng'), join(folder, 'without.dng')]) {
    onRead.mockClear();
    await getThumbnailPath(cache, basename(path), path, 0);
    expect(onRead, path).toHaveBeenCalled();
  }
});

test("a photo under a RAW file's name shows like any other", async () => {
  const path = join(folder, 'a.NEF');
  await rename(source, path);
  expect(await sizeOf(await getThumbnailPath(cache, 'a', path, 0))).toEqual([480, 360]);
});

test('a photo that can not be read fails and leaves nothing behind', async () => {
  await writeFile(source, 'not a picture');
  await expect(getThumbnailPath(cache, 'a', source, 0)).rejects.toThrow();
  expect(await readdir(cache).catch(() => [])).toEqual([]);
});

test('a photo shows even when the disk has no room for its thumbnail', async () => {
  await writeFile(cache, 'in the way');
  const registry = new PhotoThumbRegistry();
  const id = '550e8400-e29b-41d4-a716-446655440000';
  registry.replaceProject('p', [{ id, path: source, name: 'source.png', ext: 'png', size: 1, mtimeMs: 1 }]);
  const url = new URL(`pellux-thumb://thumb/${id}/t.jpg`);
  const answer = await serveThumbnails(registry, cache)({ url });
  expect(answer.status).toBe(200);
  expect(await sharp(answer.body as Uint8Array).metadata()).toMatchObject({ width: 480, format: 'jpeg' });
});

test('of a thousand requests the newest are served, a few at a time', async () => {
  let letGo = () => {};
  const held = new Promise<void>((resolve) => (letGo = resolve));
  const drawn: string[] = [];
  let running = 0;
  let most = 0;
  const small = await picture(48, 36).toBuffer();
  setOsThumbnailProvider(async (path) => {
    most = Math.max(most, ++running);
    await held;
    running--;
    drawn.push(path);
    return small;
  });
  const requests = Array.from({ length: 1000 }, (_, i) => getThumbnailPath(cache, `p${i}`, `${i}`, 0, i));
  const settled = Promise.allSettled(requests);
  while (most < THUMB_MAX_CONCURRENT) await new Promise((resolve) => setTimeout(resolve, 5));
  await new Promise((resolve) => setTimeout(resolve, 300));
  letGo();
  const results = await settled;
  const dropped = results.filter((result) => result.status === 'rejected');
  expect(dropped).toHaveLength(1000 - THUMB_MAX_CONCURRENT - THUMB_MAX_WAITING);
  expect(dropped[0].reason).toBeInstanceOf(ThumbQueueOverflowError);
  expect(results.slice(-THUMB_MAX_WAITING).every(({ status }) => status === 'fulfilled')).toBe(true);
  expect(most).toBe(THUMB_MAX_CONCURRENT);
  expect(drawn[THUMB_MAX_CONCURRENT]).toBe('999');
});
