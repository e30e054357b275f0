import { mkdtemp, rm, stat, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp, { type Exif } from 'sharp';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { LibraryPhoto } from '#shared/library-types';
import type { DesktopShell } from '#shell/port';
import { libraryHandlers } from './handlers';
import { PhotoThumbRegistry } from './photo-thumb-registry';
import { findReplacedPhotos } from './replaced-photos';

let folder: string;
beforeEach(async () => void (folder = await mkdtemp(join(tmpdir(), 'pellux-replaced-'))));
afterEach(() => rm(folder, { recursive: true }));

const FIRST = {
  DateTimeOriginal: '2026:05:01 10:11:12',
  SubSecTimeOriginal: '34',
  ExposureTime: '1/250',
  FNumber: '28/10',
  ISOSpeedRatings: '400',
};
const SECOND = { ...FIRST, DateTimeOriginal: '2026:06:20 18:00:01', SubSecTimeOriginal: '71' };

let writes = 0;
/** Lays a photo down, and answers its record in a list that knows its path by this id. */
async function listed(id: string, exif: Exif['IFD2'] | null): Promise<LibraryPhoto> {
  const path = join(folder, 'IMG_0001.JPG');
  if (exif) {
    const picture = sharp({
      create: { width: 8, height: 8, channels: 3, background: `rgb(${++writes}, 0, 0)` },
    });
    await picture.withExif({ IFD2: exif }).jpeg().toFile(path);
    await utimes(path, writes, writes);
  }
  const { size, mtimeMs } = await stat(path);
  return { id, path, name: 'IMG_0001.JPG', ext: 'jpg', size, mtimeMs };
}

/** Asks what has become of the photo that the list knows by this id. */
async function lay(id: string, exif: Exif['IFD2'] | null) {
  const index = join(folder, 'index.json');
  await writeFile(index, JSON.stringify([await listed(id, exif)]));
  const [replaced] = await findReplacedPhotos(join(folder, 'notes', 'p.json'), index);
  return replaced?.to;
}

test('another photo of the same name gets an id of its own, and the first one its old id when it is back', async () => {
  expect(await lay('first', FIRST)).toBeUndefined();
  const second = await lay('first', SECOND);
  expect(second).toMatch(/^[0-9a-f-]{36}$/);
  // As long as the list has not followed, the answer is the same.
  expect(await lay('first', null)).toBe(second);
  expect(await lay(second, null)).toBeUndefined();
  expect(await lay(second, FIRST)).toBe('first');
  expect(await lay('first', null)).toBeUndefined();
  expect(await lay('first', SECOND)).toBe(second);
});

test('a photo that has left the list meanwhile gets its old id back, unless its file was renamed', async () => {
  await lay('first', FIRST);
  expect(await lay('second', SECOND)).toBeUndefined();
  expect(await lay('third', FIRST)).toBe('first');
  expect(await lay('first', null)).toBeUndefined();
  const index = join(folder, 'index.json');
  const renamed = { ...(await listed('first', null)), path: join(folder, 'party.jpg') };
  await writeFile(index, JSON.stringify([renamed, await listed('copy', FIRST)]));
  expect(await findReplacedPhotos(join(folder, 'notes', 'p.json'), index)).toEqual([]);
});

test.each<[string, Exif['IFD2']]>([
  ['saved again', FIRST],
  ['with its clock set right', { ...FIRST, DateTimeOriginal: '2026:05:01 18:11:12' }],
  ['with values written in another form', { ...FIRST, ExposureTime: '4/1000', FNumber: '14/5' }],
  ['without what the camera told', {}],
])('a photo stays itself %s', async (_how, exif) => {
  await lay('first', FIRST);
  expect(await lay('first', exif)).toBeUndefined();
  // What was known of it still tells it from others.
  expect(await lay('first', SECOND)).toBeDefined();
});

test('a photo that tells nothing of its making keeps its id', async () => {
  await lay('first', {});
  expect(await lay('first', FIRST)).toBeUndefined();
});

test('a project that was left before its list could follow hears of the other photo again', async () => {
  const shell = { folders: { data: folder }, dialogs: {} } as DesktopShell;
  const handlers = libraryHandlers(shell, new PhotoThumbRegistry(), vi.fn());
  const find = () => handlers['library:findReplacedPhotos']('p');
  await handlers['library:writePhotoIndex']('p', [await listed('first', FIRST)]);
  expect(await find()).toEqual([]);
  // The list is still being written when it is asked about.
  void handlers['library:writePhotoIndex']('p', [await listed('first', SECOND)]);
  const replaced = await find();
  expect(replaced).toMatchObject([{ from: 'first' }]);
  expect(await find()).toEqual(replaced);
  await handlers['library:writePhotoIndex']('p', [await listed(replaced[0].to, null)]);
  expect(await find()).toEqual([]);
});
