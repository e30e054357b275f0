/*
 * Checks how places and foreign records are fitted to the positions and ranges of the controls,
 * and that doubles drop out of the library.
 */
import { expect, test } from 'vitest';
import { dedupeCloudLibrary, layoutOf, marginsToPosition, softErrorMessage } from './watermark-layout';

const logo = { id: 1, albumId: 1, name: '', url: 'a.png', position: '', opacity: 0, scale: 0 };

test.each([
  [32, 32, 'top-left'],
  [33, 33, 'center'],
  [67, 67, 'bottom-right'],
  [66, 10, 'center'],
  [10, 50, 'center'],
])('a logo at %i, %i is kept as %s', (left, top, position) => {
  expect(marginsToPosition(left, top)).toBe(position);
});

test('records of other clients are shown within the controls', () => {
  expect(layoutOf(logo)).toEqual({ left: 50, top: 50, size: 100, opacity: 100 });
  // 0.35 would be 350 and is cut to 200; 0.004 rounds to 0 and is raised to 1.
  const odd = { ...logo, position: 'top-right', scale: 0.35, opacity: 0.004 };
  expect(layoutOf(odd)).toEqual({ left: 92, top: 8, size: 200, opacity: 1 });
  expect(layoutOf({ ...logo, scale: 0.0004 }).size).toBe(1);
});

test('the library shows each logo once', () => {
  // Trimmed and in lower case, this key equals the first logo's url.
  const keyed = { ...logo, ossKey: 'A.png ' };
  expect(dedupeCloudLibrary([logo, { ...keyed, id: 2 }, { ...logo, id: 3, url: 'b.png' }])).toEqual([
    logo,
    { ...logo, id: 3, url: 'b.png' },
  ]);
  expect(softErrorMessage('HTTP 403')).toMatch('暂时无法同步');
});
