/*
 * Checks that a photo keeps its name in an album through later uploads, though others of the same
 * name join it. What is taken stays in the module's memory from one call to the next, so the order
 * of calls matters and the tests use albums of their own.
 */
import { expect, test, vi } from 'vitest';
import { nameInAlbum, takeNamesInAlbum, type SentPhoto } from './names-in-album';

vi.stubGlobal('localStorage', { getItem: () => null, setItem() {}, removeItem() {} });

const album = (albumId: number) => ({ albumId, folder: '/album' });
const photo = (path: string, size: number) => ({ path, size, mtimeMs: 1 });
const take = (albumId: number, ...photos: SentPhoto[]) => takeNamesInAlbum(album(albumId), photos);

test('photos that two cameras named alike take different places in the album, and keep them', () => {
  const [first, second] = [photo('/b/IMG_1.jpg', 1), photo('/a/IMG_1.JPG', 2)];
  // Asking reserves nothing, so both still get their own names; only `take` makes a name theirs.
  expect([first, second].map((each) => nameInAlbum(album(8), each))).toEqual(['IMG_1.jpg', 'IMG_1.JPG']);
  expect(take(8, first)).toEqual(['IMG_1.jpg']);
  // One comes to the project that is sorted before it, and one that is really called so.
  expect(take(8, second, photo('/a/IMG_1-2.jpg', 3), first)).toEqual([
    'IMG_1-2.JPG',
    'IMG_1-2-2.jpg',
    'IMG_1.jpg',
  ]);
  const moved = { ...second, path: '/archive/IMG_1.JPG' };
  // The first is known by its unchanged size and time despite the new path, the second by its path
  // despite the new size.
  expect(take(8, moved, { ...first, size: 9 })).toEqual(['IMG_1-2.JPG', 'IMG_1.jpg']);
  expect(take(9, second)).toEqual(['IMG_1.JPG']);
});

test('so do those of two memory cards, while an original keeps its number and name', () => {
  // With ids on both sides the shared path no longer counts: the third photo is "a" again,
  // although its size has changed.
  const card = (id: string, size: number) => ({ ...photo('/card/IMG_1.JPG', size), id });
  expect(take(10, card('a', 1), card('b', 2), card('a', 3))).toEqual([
    'IMG_1.JPG',
    'IMG_1-2.JPG',
    'IMG_1.JPG',
  ]);
  expect(take(10, photo('/copy/7_IMG_1.JPG', 4), photo('/album/7_IMG_1.JPG', 5))).toEqual([
    '7_IMG_1.JPG',
    '7_IMG_1.JPG',
  ]);
});
