import * as fs from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { addFile } from './add-file';
import { replaceFile } from './replace-file';

vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof fs>();
  return { ...real, open: vi.fn(real.open) };
});

let folder: string;
/** For each flush of the folder, the names that lay in it when it began. */
let flushed: string[][];
let failure: string | undefined;

beforeEach(async () => {
  folder = await fs.mkdtemp(join(tmpdir(), 'pellux-replace-'));
  flushed = [];
  failure = undefined;
  const { open } = await vi.importActual<typeof fs>('node:fs/promises');
  vi.mocked(fs.open).mockImplementation(async (path, ...rest) => {
    const handle = await open(path, ...rest);
    if (path !== folder) return handle;
    const sync = handle.sync.bind(handle);
    handle.sync = async () => {
      flushed.push(await fs.readdir(folder));
      if (failure) throw Object.assign(new Error(failure), { code: failure });
      await sync();
    };
    return handle;
  });
});
afterEach(() => fs.rm(folder, { recursive: true }));

test.skipIf(process.platform === 'win32')(
  "a file's new name lies on the disk before it is told, and many written at once cost few flushes",
  async () => {
    const write = async (index: number) => {
      const file = join(folder, `${index}`);
      if (index % 2 === 0) await replaceFile(file, 'edit');
      const path =
        index % 2 === 0 ? file : await addFile(folder, { base: 'a', extension: 'jpg' }, Buffer.from(''));
      expect(flushed.flat()).toContain(basename(path));
    };
    await Promise.all(Array.from({ length: 80 }, (_, index) => write(index)));
    expect(flushed.length).toBeLessThan(40);
  },
);

test.skipIf(process.platform === 'win32').each([
  ['EINVAL', 'knows no flush of a folder', false],
  ['EIO', 'has lost the name', true],
])('of a disk that answers %s, which %s, a failure is told: %s', async (code, _, isTold) => {
  failure = code;
  const written = replaceFile(join(folder, 'a'), 'edit');
  await (isTold ? expect(written).rejects.toThrow(code) : written);
});
