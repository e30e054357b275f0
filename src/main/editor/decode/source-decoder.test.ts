/*
 * Runs openEarly and openSource against two small PNG files, whose widths tell which file, and
 * which state of it, was decoded.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { openEarly, openSource } from './source-decoder';

test('a photo that was opened early is handed on only as it is now, and to nobody who wants another', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'pellux-source-'));
  const [first, second] = ['a.png', 'b.png'].map((name) => join(folder, name));
  const write = (path: string, width: number) =>
    sharp({ create: { width, height: 2, channels: 3, background: '#808080' } }).toFile(path);
  const widthOf = async (path: string) => {
    const { width, read } = await openSource(path, {}, { smallEdge: 10 });
    expect(await read((bytes) => new ArrayBuffer(bytes))).toHaveLength(3 * 2 * width);
    return width;
  };
  await write(first, 20);
  await write(second, 30);

  const early = await openEarly(first, {}, { smallEdge: 10 });
  // The early photo has a small picture that nobody asks for here, which is no obstacle. Taking it
  // empties the slot, so the next call decodes anew.
  expect(await openSource(first)).toBe(early);
  expect(await openSource(first)).not.toBe(early);

  await openEarly(first);
  await write(first, 40);
  expect(await widthOf(first)).toBe(40);
  // Not awaited: openSource waits for it, gives it up and decodes the second photo.
  void openEarly(first);
  expect(await widthOf(second)).toBe(30);

  await openEarly(second);
  // The early photo was decoded in time, yet is not handed out once its file is gone.
  await rm(folder, { recursive: true });
  await expect(openSource(second)).rejects.toThrow('STALE_SOURCE');
});
