import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openPageStorage } from './page-storage';

let folder: string;
let file: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'pellux-storage-'));
  file = join(folder, 'storage.json');
});
afterEach(() => rm(folder, { recursive: true }));

const reverse = (text: string) => [...text].reverse().join('');
const open = (decrypt = reverse) =>
  openPageStorage({ file, secretKeys: ['token'], encrypt: reverse, decrypt });

test('keeps what was set last, with secret values out of sight', async () => {
  const storage = await open();
  for (let move = 0; move < 50; move++) storage.set('slider', String(move));
  storage.set('token', 'swordfish');
  storage.set('gone', 'soon');
  storage.remove('gone');
  await storage.written();
  expect(await readFile(file, 'utf8')).not.toContain('swordfish');
  expect((await open()).entries()).toEqual([
    ['slider', '49'],
    ['token', 'swordfish'],
  ]);
  expect(await readdir(folder)).toEqual(['storage.json']);
});

test('sets an unreadable copy aside and begins anew', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  await writeFile(file, '{"items": {"a": "b"');
  const storage = await open();
  expect(storage.entries()).toEqual([]);
  storage.set('new', 'value');
  await storage.written();
  const [aside] = (await readdir(folder)).filter((name) => name.includes('unreadable'));
  expect(await readFile(join(folder, aside), 'utf8')).toBe('{"items": {"a": "b"');
});

test('does not lose a secret that can not be decrypted for now', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const first = await open();
  first.set('token', 'swordfish');
  await first.written();
  const locked = await open(() => {
    throw new Error('locked');
  });
  expect(locked.entries()).toEqual([]);
  locked.set('other', 'value');
  await locked.written();
  expect(new Map((await open()).entries()).get('token')).toBe('swordfish');
});

test('tries once more before the end what the disk has refused', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const storage = await open();
  await mkdir(file);
  storage.set('mark', '5');
  await storage.written();
  await rm(file, { recursive: true });
  await storage.written();
  expect((await open()).entries()).toEqual([['mark', '5']]);
});
