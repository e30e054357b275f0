import { mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { KeptSync } from '#shared/kept-sync';
import { keptSyncHandlers } from './kept-syncs';

test('syncs are found in their order until they have ended, and a damaged record stands in no way', async () => {
  const folder = join(await mkdtemp(join(tmpdir(), 'pellux-syncs-')), 'syncs');
  const syncs = keptSyncHandlers(folder);
  const numbers = async () => (await syncs['editor:keptSyncs']()).map((sync) => sync.number);
  expect(await numbers()).toEqual([]);
  const record = { edit: { params: {} }, categories: ['color'], photos: [{ id: 'a', path: '/a.jpg' }] };
  for (const [id, number] of [
    ['b', 10],
    ['a', 11],
    ['c', 9],
  ] as const)
    await syncs['editor:keepSync']({ ...record, id, number } as unknown as KeptSync);
  await writeFile(join(folder, 'cut.json'), '{"id":');
  vi.spyOn(console, 'error').mockReturnValueOnce();
  expect(await numbers()).toEqual([9, 10, 11]);
  await syncs['editor:endSync']('b');
  expect(await numbers()).toEqual([9, 11]);
  expect((await readdir(folder)).filter((name) => name.startsWith('cut.json.unreadable'))).toHaveLength(1);
  await expect(syncs['editor:endSync']('../photo-edits/a')).rejects.toThrow('unusable');
  await rm(join(folder, '..'), { recursive: true });
});
