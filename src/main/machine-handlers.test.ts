import { afterEach, expect, test } from 'vitest';
import {
  clearDecodedPreviewCache,
  configureDecodedPreviewCacheMaxEntries,
  hasCachedDecodedPreview,
  setCachedDecodedPreview,
} from './editor/decoded-preview-cache';
import { configureMatteCacheBudget } from './editor/matte-cache';
import { applyPhotoSwitchMainCachePolicy } from './editor/photo-switch-machine-policy';
import { machineHandlers, previewMemoryHealth } from './machine-handlers';
import { RAW_DECODE_DEFAULTS } from '#shared/editor-types';

afterEach(() => {
  clearDecodedPreviewCache();
  configureDecodedPreviewCacheMaxEntries(null);
  configureMatteCacheBudget(null);
});

test('the machine is described even when the graphics devices are not', async () => {
  const profile = (graphics: () => Promise<{ vendorId: number; active: boolean }[]>) =>
    machineHandlers({ shell: { graphics } })['app:getHardwareProfile']();
  const known = await profile(async () => [{ vendorId: 0x10de, active: true }]);
  expect(known).toMatchObject({ platform: process.platform, gpuTier: 'discrete' });
  expect(known.freeMemoryBytes).toBeGreaterThan(0);
  expect(known.freeMemoryBytes).toBeLessThanOrEqual(known.totalMemoryBytes);
  expect(await profile(() => Promise.reject(new Error('closed')))).toMatchObject({ gpuTier: 'unknown' });
});

test('growth counts only against a size before it', async () => {
  expect((await previewMemoryHealth()).reasons).not.toContain('refine-rss-growth');
  expect((await previewMemoryHealth(-(2 ** 31))).reasons).toContain('refine-rss-growth');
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
