/*
 * Checks how a photo's name travels: from the album to a file name that carries the record's
 * number, back to that record, and to the name used for an upload.
 */
import { expect, test } from 'vitest';
import {
  canonicalJpgName,
  localOriginalName,
  photoNameKey,
  recordIdOf,
  resolveUploadFileName,
} from './album-photo-names';

// The last two rows are cut by UTF-8 bytes, not characters: 65 × 3 + 4 is 199 and 48 × 4 + 5 is
// 197, and one more character would pass 200 in either.
test.each([
  ['IMG_0001.JPG', '17_IMG_0001.JPG'],
  ['../../.ssh/authorized_keys', '17_.. .. .ssh authorized_keys'],
  ['C:\\x\\a?.jpg', '17_C x a.jpg'],
  ['婚礼\r\n 01.jpg. ', '17_婚礼 01.jpg'],
  ['Mu\u0308ller.jpg', '17_Müller.jpg'],
  ['.jpg', '17_照片.jpg'],
  ['..', '17_照片'],
  [`${'婚'.repeat(300)}.jpg`, `17_${'婚'.repeat(65)}.jpg`],
  [`${'📷'.repeat(300)}.jpeg`, `17_${'📷'.repeat(48)}.jpeg`],
])('the original %j lies on each machine as %j, which leads back to its record', (fileName, localName) => {
  expect(localOriginalName(17, fileName)).toBe(localName);
  expect(recordIdOf(`D:\\相册\\${localName}`)).toBe(17);
});

test.each(['IMG_0001.JPG', '17.jpg', '17_', '0_a.jpg', '99999999999999999999_a.jpg', 'x17_a.jpg', ''])(
  '%j comes from no album',
  (name) => {
    expect(recordIdOf(name)).toBeNull();
  },
);

// A given original name goes before the path, but an empty one doesn't count. Only the first
// number is taken off, and "17_" stays whole since nothing would be left.
test.each([
  ['/out/15000_IMG_0178.jpg', undefined, 'IMG_0178.jpg'],
  ['/out/edited.jpg', '15000_IMG_0178.jpg', 'IMG_0178.jpg'],
  ['C:\\out\\edited.jpg', '', 'edited.jpg'],
  ['/out/17_2024_a.jpg', undefined, '2024_a.jpg'],
  ['/out/17_', undefined, '17_'],
])('%s, made from %j, is called %s in the album', (localPath, originalFileName, fileName) => {
  expect(resolveUploadFileName(localPath, originalFileName)).toBe(fileName);
});

test.each([
  ['DSC01234.jpg', 'DSC01234.jpg'],
  ['DSC01234.JPEG', 'DSC01234.jpg'],
  ['DSC01234.JPG', 'DSC01234.jpg'],
  ['shot.png', 'shot.jpg'],
  ['a.b.CR3', 'a.b.jpg'],
  ['shot', 'shot.jpg'],
])('the finished %s is %s', (fileName, finished) => {
  expect(canonicalJpgName(fileName)).toBe(finished);
});

// One ü is a single character, the other a U with a combining mark.
test('names that a system wrote differently mean the same photo', () => {
  expect(photoNameKey(' 17_MU\u0308LLER.jpg')).toBe(photoNameKey('17_Müller.JPG'));
});
