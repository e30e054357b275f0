import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { LibraryPhoto } from '#shared/library-types';
import { photoIdForPath } from '#shared/photo-id';
import { fingerprintOfList } from '#shared/photo-list-change';
import type { DesktopShell } from '#shell/port';
import { libraryHandlers } from './handlers';
import { photoIndexPath, readPhotoIndexRaw, rescuePhotoIndex, writePhotoIndex } from './photo-index-cache';
import { PhotoThumbRegistry } from './photo-thumb-registry';
import { resolveThumbnailRequest } from './thumb-protocol';

const photo = (number: number, path = `/shoot/${number}.jpg`): LibraryPhoto => ({
  id: `550e8400-e29b-41d4-a716-4466554400${10 + number}`,
  path,
  name: `${number}.jpg`,
  ext: 'jpg',
  size: 1,
  mtimeMs: 1.5,
});

describe('the index of a project', () => {
  let folder: string;
  beforeEach(async () => {
    folder = await mkdtemp(join(tmpdir(), 'pellux-index-'));
  });
  afterEach(() => rm(folder, { recursive: true }));

  test('holds the list written last, however many writes overlap', async () => {
    expect(await readPhotoIndexRaw(folder, 'p')).toBeNull();
    await Promise.all(Array.from({ length: 8 }, (_, i) => writePhotoIndex(folder, 'p', [photo(i)])));
    expect(await readPhotoIndexRaw(folder, 'p')).toEqual([photo(7)]);
    expect(await readdir(folder)).toEqual(['p.json']);
  });

  test('counts as missing when it is damaged', async () => {
    vi.spyOn(console, 'error').mockImplementation(() => {});
    await writeFile(photoIndexPath(folder, 'p'), '[{"id":');
    expect(await readPhotoIndexRaw(folder, 'p')).toBeNull();
  });

  test('is read as far as it can be when it is damaged, and kept as it was', async () => {
    vi.spyOn(console, 'error').mockImplementation(() => {});
    const photos = [photo(1), photo(2, '/a/{"id":".jpg'), photo(3), photo(4)];
    const whole = JSON.stringify(photos);
    const path = photoIndexPath(folder, 'p');
    expect(await rescuePhotoIndex(folder, 'p')).toBeNull();
    // A power cut may leave a hole, or no end.
    const damaged = whole.replace(photo(3).path, '\0\0\0').slice(0, -5);
    await writeFile(path, damaged);
    expect(await rescuePhotoIndex(folder, 'p')).toEqual(photos.slice(0, 2));
    expect(await readPhotoIndexRaw(folder, 'p')).toEqual(photos.slice(0, 2));
    const [aside] = (await readdir(folder)).filter((name) => name !== 'p.json');
    expect(await readFile(join(folder, aside), 'utf8')).toBe(damaged);
  });

  test('has a name that every file system takes, its own for each project', async () => {
    const long = (end: string) => 'JTJG'.repeat(80) + end;
    await writePhotoIndex(folder, long('a'), [photo(1)]);
    await writePhotoIndex(folder, long('b'), [photo(2)]);
    expect(await readPhotoIndexRaw(folder, long('a'))).toEqual([photo(1)]);
    expect(photoIndexPath('/x', 'a'.repeat(250))).toBe(join('/x', `${'a'.repeat(250)}.json`));
    await writePhotoIndex(folder, 'a'.repeat(250), []);
    for (const id of ['', '..', 'a/b', '../etc/passwd', 'a.b', 'a\\b']) {
      expect(() => photoIndexPath(folder, id)).toThrow('illegal');
    }
  });

  test('leaves out what is no photo, and is known to the thumbnails even when the disk is full', async () => {
    const registry = new PhotoThumbRegistry();
    const folders = { data: folder } as DesktopShell['folders'];
    const handlers = libraryHandlers({ folders, dialogs: {} as DesktopShell['dialogs'] }, registry, vi.fn());
    const list = [photo(1), photo(2, '/etc/passwd'), photo(3, 'relative.jpg'), null as never];
    await handlers['library:writePhotoIndex']('p', list);
    expect(await readPhotoIndexRaw(join(folder, 'photo-index'), 'p')).toEqual([photo(1)]);

    const change = (before: LibraryPhoto[]) =>
      handlers['library:changePhotoIndex']('p', fingerprintOfList(before), [photo(5), [0, 1]]);
    expect(await change([photo(2)])).toBe(false);
    expect(await change([photo(1)])).toBe(true);
    expect(await readPhotoIndexRaw(join(folder, 'photo-index'), 'p')).toEqual([photo(5), photo(1)]);

    await rm(join(folder, 'photo-index'), { recursive: true });
    await writeFile(join(folder, 'photo-index'), 'in the way');
    await expect(handlers['library:writePhotoIndex']('p', [photo(4)])).rejects.toThrow();
    expect(registry.findSourcePath(photo(4).id)).toBe('/shoot/4.jpg');
  });
});

describe('a thumbnail address', () => {
  const registry = new PhotoThumbRegistry();
  registry.replaceProject('gone', [photo(9)]);
  registry.replaceProject('gone', []);
  registry.replaceProject('one', [photo(1), { ...photo(2), id: photoIdForPath('/etc/passwd') }]);
  const upperCase = 'ABCDEF12-3456-4890-ABCD-EF1234567890';
  registry.replaceProject('two', [{ ...photo(1), id: upperCase }]);
  const ask = (id: string) => resolveThumbnailRequest(registry, `pellux-thumb://thumb/${id}/t.jpg?pri=1`);

  test('resolves only to photos of the projects', () => {
    expect(ask(photo(1).id)).toEqual({
      ok: true,
      assetId: photo(1).id,
      sourcePath: '/shoot/1.jpg',
      kind: 'photo-source',
    });
    expect(ask(upperCase)).toMatchObject({ ok: true });
  });

  test.each([
    ['LEGACY_ID', photoIdForPath('/etc/passwd')],
    ['NOT_INDEXED', photo(9).id],
    ['BAD_ID', 'abc-secret'],
    ['BAD_URL', '%2e%2e%2fsecret'],
    ['BAD_URL', 'a%00b'],
    ['BAD_URL', '%zz'],
  ])('is refused as %s without a word of it: %s', (code, id) => {
    const answer = ask(id);
    expect(answer).toMatchObject({ ok: false, code });
    expect(JSON.stringify(answer)).not.toMatch(/secret|passwd/);
  });

  test('is found by path under the id registered last, and then under the other', () => {
    expect(registry.findAssetIdByPath('/shoot/1.jpg')).toBe(upperCase);
    registry.replaceProject('two', []);
    registry.replaceCovers([{ ...photo(1), id: upperCase }]);
    expect(ask(upperCase)).toMatchObject({ ok: true });
    expect(registry.findAssetIdByPath('/shoot/1.jpg')).toBe(photo(1).id);
    expect(registry.findAssetIdByPath('/shoot/77.jpg')).toBeUndefined();
  });
});
