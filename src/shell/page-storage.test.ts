/*
 * Runs the page storage against real files in a fresh temporary folder for each test.
 * `openStorage` uses the same paths each time, so opening again plays a restart, and `stored`
 * answers what that restart would find. Tests that set values await `written` before they open the
 * storage again, since `set` only starts the writing.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openPageStorage } from './page-storage';

let folder: string;
let file: string;
let formerFile: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'pellux-storage-'));
  file = join(folder, 'storage.journal');
  formerFile = join(folder, 'storage.json');
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(() => rm(folder, { recursive: true }));

/**
 * Undoes itself, so it serves to encrypt and to decrypt: "secret" lies on the disk as "terces".
 */
const reverse = (text: string) => [...text].reverse().join('');
async function openStorage(decrypt = reverse) {
  const storage = await openPageStorage({
    file,
    formerFile,
    secretKeys: ['token'],
    encrypt: reverse,
    decrypt,
  });
  return { ...storage, set: (key: string, value: string) => storage.set(key, Buffer.from(value)) };
}
const stored = async () => Object.fromEntries((await openStorage()).entries());

test('keeps what was set last, with secret values out of sight', async () => {
  const storage = await openStorage();
  // The first move goes to the journal at once; the other 49 share one entry in the next write,
  // where the last value, "49", wins.
  for (let move = 0; move < 50; move++) storage.set('slider', String(move));
  storage.set('token', 'swordfish');
  storage.set('gone', 'soon');
  await storage.written();
  storage.remove('gone');
  storage.set('slider', '五\n');
  storage.set('empty', '');
  await storage.written();
  expect(await readFile(file, 'utf8')).not.toContain('swordfish');
  expect(await stored()).toEqual({ slider: '五\n', token: 'swordfish', empty: '' });
  expect(await readdir(folder)).toEqual(['storage.journal']);
});

test('takes over the file of older versions', async () => {
  // `token` lies readable among the items and gets encrypted on the way; `other` is encrypted
  // already and is copied as it is.
  const former = { items: { a: '一', token: 'readable' }, secrets: { other: 'terces' } };
  await writeFile(formerFile, JSON.stringify(former));
  expect(await stored()).toEqual({ a: '一', token: 'readable', other: 'secret' });
  expect(await readdir(folder)).toEqual(['storage.journal']);
  expect(await readFile(file, 'utf8')).not.toContain('readable');
  expect(await stored()).toEqual({ a: '一', token: 'readable', other: 'secret' });
});

test('sets an unreadable file of older versions aside and begins anew', async () => {
  await writeFile(formerFile, '{"items": {"a": "b"');
  expect(await stored()).toEqual({});
  const [aside] = await readdir(folder);
  expect(aside).toContain('unreadable');
  expect(await readFile(join(folder, aside), 'utf8')).toBe('{"items": {"a": "b"');
});

test('does not lose a secret that can not be decrypted for now', async () => {
  const first = await openStorage();
  first.set('token', 'swordfish');
  await first.written();
  const locked = await openStorage(() => {
    throw new Error('locked');
  });
  expect(locked.entries()).toEqual([]);
  // A write carries only changed names, so this one leaves the undecrypted `token` in the journal.
  locked.set('other', 'value');
  await locked.written();
  expect(await stored()).toEqual({ token: 'swordfish', other: 'value' });
});

test('tries once more before the end what the disk has refused', async () => {
  const storage = await openStorage();
  // A folder in the journal's place makes writing fail. `written` then starts a new attempt
  // itself, without waiting for the five-second retry.
  await mkdir(file);
  storage.set('mark', '5');
  expect(await storage.written()).toBe(false);
  await rm(file, { recursive: true });
  expect(await storage.written()).toBe(true);
  expect(await stored()).toEqual({ mark: '5' });
});
