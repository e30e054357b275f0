import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { PhotoThumbRegistry, serveThumbnails } from './thumb-protocol';

vi.mock('./library-processes', () => ({ runScan: () => new Promise(() => {}) }));

test('photos of a drive that does not answer show as they are known', async () => {
  const cache = await mkdtemp(join(tmpdir(), 'pellux-thumb-'));
  const id = '550e8400-e29b-41d4-a716-446655440000';
  await writeFile(join(cache, `${id}.jpg`), 'stored');
  const registry = new PhotoThumbRegistry();
  registry.replaceProject('p', [{ id, path: '/away/a.jpg', name: 'a.jpg', ext: 'jpg', size: 1, mtimeMs: 1 }]);
  const answer = await serveThumbnails(registry, cache)({ url: new URL(`pellux-thumb://thumb/${id}/t.jpg`) });
  expect(String(answer.body)).toBe('stored');
  await rm(cache, { recursive: true });
});
