import * as fs from 'node:fs';
import * as files from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { rename, renameSync } from './rename';
import { replaceFile } from './replace-file';

vi.mock('node:fs', async (original) => {
  const real = await original<typeof fs>();
  return { ...real, renameSync: vi.fn(real.renameSync) };
});
vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof files>();
  return { ...real, rename: vi.fn(real.rename) };
});

const folder = fs.mkdtempSync(join(tmpdir(), 'pellux-rename-'));
const [from, to] = [join(folder, 'from'), join(folder, 'to')];
const { platform } = process;
const pretend = (name: string) => Object.defineProperty(process, 'platform', { value: name });

beforeEach(() => {
  pretend('win32');
  fs.writeFileSync(from, 'new');
  fs.writeFileSync(to, 'old');
});
afterEach(() => {
  pretend(platform);
  vi.mocked(files.rename).mockReset();
  vi.mocked(fs.renameSync).mockReset();
});
afterAll(() => fs.rmSync(folder, { recursive: true }));

/** Another program reads the file at the first tries. */
function refuse(code: string, times: number) {
  const fail = () => {
    throw Object.assign(new Error(code), { code });
  };
  for (let at = 0; at < times; at++) {
    vi.mocked(files.rename).mockImplementationOnce(async () => fail());
    vi.mocked(fs.renameSync).mockImplementationOnce(fail);
  }
}
describe.each([
  ['rename', rename],
  ['renameSync', async (...paths: [string, string]) => renameSync(...paths)],
])('%s', (_, move) => {
  test.each(['EPERM', 'EACCES', 'EBUSY'])('waits for who reads the file on Windows: %s', async (code) => {
    refuse(code, 5);
    await move(from, to);
    expect(fs.readFileSync(to, 'utf8')).toBe('new');
  });

  test.each([
    ['win32', 'ENOSPC'],
    ['linux', 'EACCES'],
  ])('tells at once what no waiting mends: %s, %s', async (system, code) => {
    pretend(system);
    refuse(code, 1);
    await expect(move(from, to)).rejects.toThrow(code);
    expect(fs.readFileSync(to, 'utf8')).toBe('old');
  });

  test('gives up after two seconds', async () => {
    refuse('EBUSY', 1000);
    const start = performance.now();
    await expect(move(from, to)).rejects.toThrow('EBUSY');
    expect(performance.now() - start).toBeGreaterThan(1990);
  });
});

test('a save waits, too', async () => {
  refuse('EPERM', 3);
  await replaceFile(to, 'edit');
  expect(fs.readFileSync(to, 'utf8')).toBe('edit');
});
