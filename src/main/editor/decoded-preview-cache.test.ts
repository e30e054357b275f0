/*
 * Checks which previews the cache keeps, what a reader may do to them and which requests share a
 * key. The cache is state of its module, so it is emptied and its limit reset before the tests run
 * their steps.
 */
import { beforeEach, expect, test } from 'vitest';
import type { DecodedPreviewKeyInput } from '#shared/decode-types';
import { RAW_DECODE_DEFAULTS } from '#shared/editor-types';
import {
  clearDecodedPreviewCache,
  configureDecodedPreviewCacheMaxEntries,
  decodedPreviewCacheKey,
  dropDecodedPreviewsForSourcePath,
  getCachedDecodedPreview,
  hasCachedDecodedPreview,
  setCachedDecodedPreview,
} from './decoded-preview-cache';

const key = (sourcePath: string, more: Partial<DecodedPreviewKeyInput> = {}): DecodedPreviewKeyInput => ({
  sourcePath,
  longEdge: 1024,
  fileTag: '1:1',
  ...RAW_DECODE_DEFAULTS,
  ...more,
});
const frame = (value: number) => ({ width: 2, height: 1, rgb: new Float32Array(6).fill(value), raw: null });
const store = (...paths: string[]) => {
  for (const path of paths) setCachedDecodedPreview(key(path), frame(0.25));
};
/**
 * Asking whether a photo is held does not count as a use, so this leaves the order of eviction
 * alone.
 */
const held = () => ['a.jpg', 'b.jpg', 'c.jpg'].filter((path) => hasCachedDecodedPreview(key(path)));

beforeEach(() => {
  clearDecodedPreviewCache();
  configureDecodedPreviewCacheMaxEntries(null);
});

test('holds the photos used last, as many as the machine can afford', () => {
  store('a.jpg', 'b.jpg');
  // Reading moves a.jpg behind b.jpg. With two places, storing c.jpg then pushes out b.jpg.
  getCachedDecodedPreview(key('a.jpg'));
  store('c.jpg');
  expect(held()).toEqual(['a.jpg', 'c.jpg']);
  // A lower limit evicts at once, the least recently used first: a.jpg goes.
  configureDecodedPreviewCacheMaxEntries(1);
  expect(held()).toEqual(['c.jpg']);
  configureDecodedPreviewCacheMaxEntries(null);
  store('b.jpg');
  dropDecodedPreviewsForSourcePath('c.jpg');
  expect(held()).toEqual(['b.jpg']);
});

test('answers copies, and nothing for another size or a changed file', () => {
  store('a.jpg');
  // This writes to a copy. The next read still finds 0.25, which a 32-bit float holds exactly, so
  // toBe will do.
  getCachedDecodedPreview(key('a.jpg'))!.rgb[0] = 0.9;
  expect(getCachedDecodedPreview(key('a.jpg'))!.rgb[0]).toBe(0.25);
  expect(getCachedDecodedPreview(key('a.jpg', { longEdge: 1920 }))).toBeNull();
  expect(getCachedDecodedPreview(key('a.jpg', { fileTag: '2:2' }))).toBeNull();
});

test('tells decodes of RAW files apart by their choices: any of them may have to be developed', () => {
  const whiteBalance = { rawWbMode: 'cloudy', wbTint: 0.1 } as const;
  // For a JPEG the choices are left out of the key; for a RAW file they stay in it, even with the
  // embedded picture.
  const same = (sourcePath: string, rawSource: 'embedded' | 'libraw') =>
    decodedPreviewCacheKey(key(sourcePath, { rawSource })) ===
    decodedPreviewCacheKey(key(sourcePath, { rawSource, ...whiteBalance }));
  expect([same('a.jpg', 'libraw'), same('a.nef', 'embedded'), same('a.nef', 'libraw')]).toEqual([
    true,
    false,
    false,
  ]);
});
