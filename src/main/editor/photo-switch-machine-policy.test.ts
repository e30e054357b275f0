/*
 * Checks that the machine's memory decides how many decoded previews stay cached. Two are stored
 * under each policy: with 8 GiB the second pushes out the first, with 32 GiB both remain.
 */
import { afterEach, expect, test } from 'vitest';
import { RAW_DECODE_DEFAULTS } from '#shared/editor-types';
import {
  clearDecodedPreviewCache,
  configureDecodedPreviewCacheMaxEntries,
  hasCachedDecodedPreview,
  setCachedDecodedPreview,
} from './decoded-preview-cache';
import { configureMatteCacheBudget } from './matte-cache';
import { applyPhotoSwitchMainCachePolicy } from './photo-switch-machine-policy';

// The policy sets limits that belong to whole modules, so they would outlast the test.
afterEach(() => {
  clearDecodedPreviewCache();
  configureDecodedPreviewCacheMaxEntries(null);
  configureMatteCacheBudget(null);
});

test('a small machine keeps the decode of one photo', () => {
  const keys = ['a', 'b'].map((name) => ({
    sourcePath: `/photos/${name}.jpg`,
    longEdge: 1600,
    fileTag: '1:1',
    ...RAW_DECODE_DEFAULTS,
  }));
  const kept = (gib: number) => {
    applyPhotoSwitchMainCachePolicy(gib * 1024 ** 3);
    for (const key of keys) {
      setCachedDecodedPreview(key, { width: 1, height: 1, rgb: new Float32Array(3) } as never);
    }
    return keys.map(hasCachedDecodedPreview);
  };
  expect([kept(8), kept(32)]).toEqual([
    [false, true],
    [true, true],
  ]);
});
