import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { openStoredLink } from './stored-link';

test('what the disk has refused is there after a restart all the same', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const folder = await mkdtemp(join(tmpdir(), 'pellux-link-'));
  const file = join(folder, 'link.json');
  const { stored, save, saved } = openStoredLink(file);
  await mkdir(file);
  stored.folders[7] = '/albums/7';
  save();
  await saved();
  await rm(file, { recursive: true });
  await saved();
  expect(openStoredLink(file).stored.folders).toEqual({ 7: '/albums/7' });
  await rm(folder, { recursive: true });
});

test('what is damaged or of another form is kept aside and told, and the rest goes on', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const folder = await mkdtemp(join(tmpdir(), 'pellux-link-'));
  const binding = { albumId: 7, albumName: '婚礼', downloadDir: '/albums/7' };
  const job = { id: 'u', userId: 1, albumId: 7, localPath: '/a.jpg', originalFileName: 'a.jpg' };
  const [link, empty] = [
    { binding, enabled: true },
    { links: {}, folders: {}, uploads: [] },
  ];
  const whole = { userId: 1, links: { 1: link }, folders: { 7: '/albums/7' }, uploads: [job] };
  const cases: [unknown, object, boolean][] = [
    [whole, whole, false],
    [{ ...whole, links: { 1: link, 2: 5, 3: { binding: null } }, uploads: [null, job] }, whole, true],
    [{ userId: 1, links: 'none' }, { userId: 1, ...empty }, true],
    ['{"links":', empty, true],
    [[], empty, true],
  ];
  for (const [index, [content, expected, isLost]] of cases.entries()) {
    const file = join(folder, `${index}`, 'cloud-link.json');
    const text = typeof content === 'string' ? content : JSON.stringify(content);
    await mkdir(join(file, '..'));
    await writeFile(file, text);
    const { stored, problem, save, saved } = openStoredLink(file);
    expect(stored).toEqual(expected);
    expect(Boolean(problem)).toBe(isLost);
    save();
    await saved();
    expect(openStoredLink(file)).toMatchObject({ stored: expected, problem: undefined });
    const aside = (await readdir(join(file, '..'))).filter((name) => name.includes('unreadable'));
    expect(await Promise.all(aside.map((name) => readFile(join(file, '..', name), 'utf8')))).toEqual(
      isLost ? [text] : [],
    );
  }
  await rm(folder, { recursive: true });
});
