/*
 * Runs the logo handlers on real files in a temporary folder, with only the file dialog replaced.
 * It covers the refusals the user gets to read, and a cut that has to respect the picture's
 * orientation.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { watermarkHandlers } from './watermark-handlers';

let folder: string;
beforeAll(async () => void (folder = await mkdtemp(join(tmpdir(), 'pellux-logo-'))));
afterAll(() => rm(folder, { recursive: true }));

const openFiles = vi.fn();
/**
 * Holds just the parts of the shell that the handlers touch; cut logos land below `data`.
 */
const handlers = () =>
  watermarkHandlers({ dialogs: { openFiles } as never, folders: { data: join(folder, 'data') } as never });

test.each([
  ['a text', 'logo.png', Buffer.from('no picture'), 'error', '图片无法读取'],
  ['a file that has gone', 'gone.png', null, 'error', '图片无法读取'],
  ['more than 10 MB', 'large.png', Buffer.alloc(10 * 1024 * 1024 + 1), 'too_large', '10'],
])('%s is no logo, and the user reads why', async (_, name, content, reason, message) => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const path = join(folder, name);
  // A null content writes nothing, so the path points to no file.
  if (content) await writeFile(path, content);
  openFiles.mockResolvedValueOnce([path]);
  const answer = await handlers()['editor:pickWatermarkImage']();
  expect(answer).toEqual({ ok: false, reason, message: expect.stringContaining(message) });
});

test('a cut logo is a new file of the same name, cut as the picture is seen', async () => {
  const path = join(folder, '标志.png');
  // Red covers the left 4 of 8 columns. Orientation 6 shows the picture turned a quarter
  // clockwise, which brings the left side to the top.
  const left = { create: { width: 4, height: 8, channels: 4 as const, background: '#ff0000' } };
  // Stored lying: seen upright, the red half is on top.
  await sharp({ create: { ...left.create, width: 8, background: '#0000ff' } })
    .composite([{ input: left, left: 0, top: 0 }])
    .withMetadata({ orientation: 6 })
    .toFile(path);
  const original = await readFile(path);
  const answer = await handlers()['editor:cropWatermarkImage'](path, { x: 0, y: 0, width: 1, height: 0.5 });
  if (!answer.ok) throw new Error(answer.message);
  expect(answer.path.endsWith('标志.png')).toBe(true);
  expect(answer.dataUrl).toMatch(/^data:image\/png;base64,/);
  const { data, info } = await sharp(answer.path).raw().toBuffer({ resolveWithObject: true });
  // Half of 8 rows leaves 8 by 4. Had the cut been made in the stored position, its rows would be
  // red on the left and blue on the right.
  expect([info.width, info.height, ...data.subarray(0, 3)]).toEqual([8, 4, 255, 0, 0]);
  // The last pixel without its alpha: red as well, so no blue came in.
  expect([...data.subarray(-4, -1)]).toEqual([255, 0, 0]);
  expect((await readFile(path)).equals(original)).toBe(true);
});
