import { mkdir, mkdtemp, rm } from 'node:fs/promises';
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
