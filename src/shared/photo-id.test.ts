import { expect, test } from 'vitest';
import {
  isLegacyPathDerivedPhotoId,
  isOpaquePhotoId,
  migrateLibraryPhotosToOpaqueIds,
  pathForPhotoId,
  photoIdForPath,
  remapIdKeyedRecord,
  remapIdKeyedSet,
} from './photo-id';

const opaque = '550e8400-e29b-41d4-a716-446655440000';

test.each(['/Users/mac/Photos/IMG_0001.jpg', '/照片/婚礼 一/a b (1).PNG', 'E:\\图片\\131\\a.RW2', 'a'])(
  'the path-derived id of %s gives the path back',
  (path) => {
    const id = photoIdForPath(path);
    expect(id).toMatch(/^[\w-]+$/);
    expect(pathForPhotoId(id)).toBe(path);
    expect([isLegacyPathDerivedPhotoId(id), isOpaquePhotoId(id)]).toEqual([true, false]);
  },
);

test.each([
  [opaque, true],
  [opaque.toUpperCase(), true],
  ['550e8400-e29b-01d4-a716-446655440000', false],
  ['550e8400-e29b-91d4-a716-446655440000', false],
  ['550e8400-e29b-41d4-c716-446655440000', false],
  [`${opaque} `, false],
])('%s is opaque: %s', (id, expected) => {
  expect(isOpaquePhotoId(id)).toBe(expected);
  expect(isLegacyPathDerivedPhotoId(id)).toBe(false);
});

test('a list gets one opaque id for each path, and what was kept under the old ids moves along', () => {
  const old = photoIdForPath('/a.jpg');
  const photos = [{ id: old, path: '/a.jpg', size: 1 }, { id: old, path: '/a.jpg' }, null, { id: 'x' }];
  const migrated = migrateLibraryPhotosToOpaqueIds([...photos, { id: opaque, path: '/b.jpg' }], () => 'new');
  const remap = { from: old, to: 'new', path: '/a.jpg' };
  expect(migrated).toEqual({
    photos: [
      { id: 'new', path: '/a.jpg', size: 1 },
      { id: opaque, path: '/b.jpg' },
    ],
    remapped: [remap],
    changed: true,
  });
  expect(migrateLibraryPhotosToOpaqueIds(migrated.photos.slice(1), () => 'no').changed).toBe(false);

  const marks = { [old]: 1, other: 2 };
  expect(remapIdKeyedRecord(marks, [])).toBe(marks);
  expect(remapIdKeyedRecord(marks, [remap])).toEqual({ new: 1, other: 2 });
  expect(remapIdKeyedRecord({ [old]: 1, new: 3 }, [remap])).toEqual({ new: 3 });
  expect(remapIdKeyedSet(['z', old, 'new'], [remap])).toEqual(['z', 'new']);
});
