/*
 * Checks how `asDownload` escapes apostrophes, spaces and brackets in file names.
 */
import { expect, test } from 'vitest';
import { asDownload } from './pack-pages';

test('a client gets each file under its own name', () => {
  expect(asDownload("O'Brien (1).jpg")).toBe("attachment; filename*=UTF-8''O%27Brien%20%281%29.jpg");
});
