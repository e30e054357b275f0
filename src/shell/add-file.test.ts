import * as fs from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { addFile } from './add-file';

vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof fs>();
  return { ...real, link: vi.fn(real.link), rename: vi.fn(real.rename) };
});

let folder: string;
beforeEach(async () => void (folder = await fs.mkdtemp(join(tmpdir(), 'pellux-add-'))));
afterEach(async () => {
  vi.mocked(fs.link).mockReset();
  vi.mocked(fs.rename).mockReset();
  await fs.rm(folder, { recursive: true });
});

const name = { base: 'a', extension: 'jpg' };
const failing = (code: string) => () => Promise.reject(Object.assign(new Error(code), { code }));

test.each(['', 'EPERM', 'EOPNOTSUPP'])(
  'files that come at once all stay, links answering "%s"',
  async (code) => {
    if (code) vi.mocked(fs.link).mockImplementation(failing(code));
    await fs.writeFile(join(folder, 'a.jpg'), 'mine');
    const contents = Array.from({ length: 12 }, (_, i) => `photo ${i}`);
    const files = await Promise.all(contents.map((text) => addFile(folder, name, Buffer.from(text))));
    expect(await Promise.all(files.map((file) => fs.readFile(file, 'utf8')))).toEqual(contents);
    expect(await fs.readFile(join(folder, 'a.jpg'), 'utf8')).toBe('mine');
    expect(await fs.readdir(folder)).toHaveLength(13);
  },
);

test('a file that can not get its name leaves nothing behind', async () => {
  vi.mocked(fs.link).mockImplementation(failing('EPERM'));
  vi.mocked(fs.rename).mockImplementation(failing('EIO'));
  await expect(addFile(folder, name, Buffer.from('photo'))).rejects.toThrow('EIO');
  expect(await fs.readdir(folder)).toEqual([]);
});

test('a name that the disk has no room for loses whole characters, and neither its mark nor its number', async () => {
  // 255 bytes are allowed.
  const long = { base: `${'婚'.repeat(79)}👰🏻`, extension: 'jpg' };
  const files = [
    await addFile(folder, long, Buffer.from('photo')),
    await addFile(folder, { ...long, mark: '_无水印' }, Buffer.from('photo')),
    await addFile(folder, { ...long, mark: '_无水印' }, Buffer.from('photo')),
  ];
  expect(
    files.map((file) => file.slice(folder.length + 1).replace(/婚+/, ({ length }) => `${length}`)),
  ).toEqual(['79👰🏻.jpg', '79_无水印.jpg', '79_无水印-2.jpg']);
});
