/*
 * Each test writes a journal in a fresh folder, harms or fills the file, and opens it again to see
 * what a next run would read. The first two share writeTwice, whose answer marks the byte where
 * the second batch starts, so they know which values must survive.
 */
import { mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openJournal } from './journal';

let folder: string;
let file: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'pellux-journal-'));
  file = join(folder, 'a.journal');
});
afterEach(() => rm(folder, { recursive: true }));

const bytes = (values: Record<string, string | null>) =>
  new Map(Object.entries(values).map(([name, text]) => [name, text === null ? null : Buffer.from(text)]));
async function stored() {
  const { values } = await openJournal(file);
  return Object.fromEntries([...values].map(([name, value]) => [name, value.toString()]));
}

/** Answers where the second write begins. */
async function writeTwice(): Promise<number> {
  const journal = await openJournal(file);
  await journal.write(bytes({ a: '一', b: 'gone' }));
  const { size } = await stat(file);
  // The line break inside the value shows that lengths, not line ends, part the values; the empty
  // text must stay a value, unlike null, which removes.
  await journal.write(bytes({ a: 'line\nline', b: null, c: '' }));
  return size;
}

test('a write cut short by the end of the process counts as not done, and another one follows', async () => {
  const second = await writeTwice();
  const whole = await readFile(file);
  expect(await stored()).toEqual({ a: 'line\nline', c: '' });
  // Tries each cut, from no byte of the second batch to all but its end mark.
  for (let length = second; length < whole.length; length++) {
    await writeFile(file, whole.subarray(0, length));
    expect(await stored()).toEqual({ a: '一', b: 'gone' });
  }
  // The file still holds the torn batch here, and the next write has to cut it off first.
  const journal = await openJournal(file);
  await journal.write(bytes({ c: '3' }));
  expect(await stored()).toEqual({ a: '一', b: 'gone', c: '3' });
  expect(await readdir(folder)).toEqual(['a.journal']);
});

test('a damaged file is set aside, and all before the damage is kept', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const second = await writeTwice();
  const damaged = await readFile(file);
  // This breaks the head of the second batch, so parsing fails there with the first batch already
  // read.
  damaged[second] = 0;
  await writeFile(file, damaged);
  // The first opening sets the file aside and writes a sound one; the second must find nothing to
  // set aside.
  for (let start = 0; start < 2; start++) expect(await stored()).toEqual({ a: '一', b: 'gone' });
  const names = await readdir(folder);
  expect(names).toEqual(['a.journal', expect.stringContaining('unreadable')]);
  expect(await readFile(join(folder, names[1]))).toEqual(damaged);
});

test('does not grow without end', async () => {
  const journal = await openJournal(file);
  await journal.write(bytes({ kept: 'still here' }));
  for (const letter of 'abcdef') await journal.write(bytes({ large: letter.repeat(10_000_000) }));
  // The limit is 32 million plus twice the 10 million in use, about 52 million: five large writes
  // stay below it, and the sixth reaches 60 and has the file written anew.
  expect((await stat(file)).size).toBeLessThan(55_000_000);
  expect(await stored()).toEqual({ kept: 'still here', large: 'f'.repeat(10_000_000) });
});
