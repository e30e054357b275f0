/*
 * Encodes a small synthetic frame with encodeFrameToFile, reads the files back and measures what
 * was lost. It also checks that a refused or impossible write leaves the disk as it was. The tests
 * share one temporary folder, removed at the end, and write to different names in it.
 */
import { access, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { chromaMeanAbs, lumaSsim, meanAbsRgb } from '#shared/export-jpeg-metrics';
import { encodeFrameToFile } from './export-encode';
import { inspectJpegFile, jpegToRgb } from './export-jpeg-inspect';

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'pellux-encode-'));
});
afterAll(() => rm(folder, { recursive: true }));

const WIDTH = 128;
const HEIGHT = 64;
/** Alternating columns: the finest detail in colour that there is. */
const rgb = new Uint8Array(
  Array.from({ length: WIDTH * HEIGHT }, (_, i) => (i % 2 ? [20, 200, 210] : [220, 30, 30])).flat(),
);
/**
 * The same pixels as rgb with an opaque alpha added, so what is decoded can be compared with rgb
 * directly.
 */
const frame = {
  width: WIDTH,
  height: HEIGHT,
  pixels: new Uint8ClampedArray(
    Array.from({ length: WIDTH * HEIGHT }, (_, i) => [...rgb.subarray(3 * i, 3 * i + 3), 255]).flat(),
  ),
};

test('a JPEG keeps fine colours, and more of everything at a higher quality', async () => {
  const file = join(folder, '精修.jpg');
  const losses = [];
  // Both rounds write the same file, so the inspection below sees the one of quality 90.
  for (const quality of [60, 90]) {
    await encodeFrameToFile(frame, file, { format: 'jpeg', quality });
    const written = await jpegToRgb(file);
    losses.push({
      chroma: chromaMeanAbs(rgb, written.rgb, WIDTH, HEIGHT),
      ssim: lumaSsim(rgb, written.rgb, WIDTH, HEIGHT),
    });
  }
  expect(await inspectJpegFile(file)).toMatchObject({
    chromaSubsampling: '4:4:4',
    progressive: false,
    hasProfile: true,
  });
  // A reference at the same quality with halved colour resolution, which mixes neighbouring
  // columns. The encoder's own colour loss has to stay below a quarter of what is lost here.
  const halved = join(folder, 'halved.jpg');
  await sharp(rgb, { raw: { width: WIDTH, height: HEIGHT, channels: 3 } })
    .jpeg({ quality: 90, chromaSubsampling: '4:2:0' })
    .toFile(halved);
  const [low, high] = losses;
  expect(high.chroma).toBeLessThan(chromaMeanAbs(rgb, (await jpegToRgb(halved)).rgb, WIDTH, HEIGHT) / 4);
  expect(high.chroma).toBeLessThan(low.chroma);
  expect(high.ssim).toBeGreaterThan(low.ssim);
  // Tests the measure itself: a picture compared with itself has to give 1.
  expect(lumaSsim(rgb, rgb, WIDTH, HEIGHT)).toBeCloseTo(1, 5);
});

test('a PNG holds the very pixels', async () => {
  const file = join(folder, 'exact.png');
  // Even the lowest quality must not cost a PNG anything.
  await encodeFrameToFile(frame, file, { format: 'png', quality: 1 });
  const written = await sharp(file).raw().toBuffer();
  // Equal lengths mean three channels: the opaque alpha is not in the file.
  expect(written.length).toBe(rgb.length);
  expect(meanAbsRgb(rgb, written)).toBe(0);
});

test('a picture too large for its format is refused before the old file is touched', async () => {
  const file = join(folder, 'old.webp');
  await writeFile(file, 'old');
  // WebP allows 16383 pixels a side, so this is one too many.
  const wide = { width: 16_384, height: 1, pixels: new Uint8ClampedArray(4 * 16_384) };
  await expect(encodeFrameToFile(wide, file, { format: 'webp', quality: 90 })).rejects.toThrow('16383 像素');
  expect(await readFile(file, 'utf8')).toBe('old');
});

test('a folder that is gone stays so', async () => {
  const gone = join(folder, '搬走了');
  // Not awaited here, so that the rejection can be checked below.
  const written = encodeFrameToFile(frame, join(gone, 'a.png'), { format: 'png', quality: 90 });
  await expect(written).rejects.toThrow('ENOENT');
  // The failed write must not have created the folder either.
  await expect(access(gone)).rejects.toThrow('ENOENT');
});
