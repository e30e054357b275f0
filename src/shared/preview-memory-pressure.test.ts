/*
 * Checks how the size of the machine's memory sets the cache budget, what counts as memory
 * pressure, how free memory is read on each platform and how graphics devices are ranked. The
 * inputs are fixed numbers and text, so the results do not depend on the machine that runs the
 * tests.
 */
import { expect, test } from 'vitest';
import { GIB, MIB } from './byte-units';
import { classifyGpuTierFromVendorIds, vendorIdsFromGpuInfo } from './hardware-gpu';
import {
  detectPreviewMemoryPressure,
  previewStageCacheBudgetBytes,
  resolveUsableFreeMemoryBytes,
  type PreviewMemoryPressureInput,
} from './preview-memory-pressure';

test('machines get the cache of the memory they were sold with', () => {
  // A rung starts at seven eighths of its name, 14 GiB for 16: hence 12 still counts as 8 and gets
  // 256 MiB, while 15.5 gets 512. Above 32 nothing more is added.
  const budgets = [4, 7.7, 8, 12, 15.5, 16, 23.4, 31.2, 64].map(
    (gib) => previewStageCacheBudgetBytes(gib * GIB) / MIB,
  );
  expect(budgets).toEqual([256, 256, 256, 256, 512, 512, 768, 1024, 1024]);
});

test.each<[string, Partial<PreviewMemoryPressureInput>, string[]]>([
  ['a large process alone', {}, []],
  ['free memory under the floor', { freeMemoryBytes: 256 * MIB - 1 }, ['low-free-memory']],
  ['free memory over the floor', { freeMemoryBytes: 256 * MIB + 1 }, []],
  ['caches at their budget', { previewCacheBytes: 512 * MIB }, []],
  ['caches over their budget', { previewCacheBytes: 512 * MIB + 1 }, ['preview-cache-budget']],
  ['a refine that keeps its memory', { refineRssDeltaBytes: 512 * MIB + 1 }, ['refine-rss-growth']],
])('%s', (_name, values, reasons) => {
  // At 16 GiB the floor is 256 MiB and the cache budget 512 MiB, which is also the limit for a
  // refine's growth. The 2 GiB process alone gives no reason.
  const input = {
    totalMemoryBytes: 16 * GIB,
    freeMemoryBytes: 3 * GIB,
    process: { rss: 2 * GIB, heapUsed: 900 * MIB, external: 0, arrayBuffers: 0 },
    previewCacheBytes: 34 * MIB,
    ...values,
  };
  expect(detectPreviewMemoryPressure(input)).toEqual({ pressure: reasons.length > 0, reasons });
});

const vmStatText = `Mach Virtual Memory Statistics: (page size of 16384 bytes)
Pages free:                                3732.
Pages active:                            250000.
Pages inactive:                          249270.
Pages speculative:                          546.
Pages wired down:                         90000.
Pages purgeable:                            681.
"Translation faults":                 123456789.`;

// The first row counts four kinds of pages, about 3.9 GiB, and leaves out active and wired ones.
// Without text the sum is 0, and the system's own figure is used, as on other platforms.
test.each([
  ['darwin', vmStatText, 16384 * (3732 + 249270 + 546 + 681)],
  ['darwin', null, 58 * MIB],
  ['win32', vmStatText, 58 * MIB],
])('free memory on %s', (platform, text, bytes) => {
  const source = { platform, osFreeMemoryBytes: 58 * MIB, vmStatText: text };
  expect(resolveUsableFreeMemoryBytes(source)).toBe(bytes);
});

test('one discrete graphics device is enough', () => {
  const tier = (...vendorIds: number[]) =>
    classifyGpuTierFromVendorIds(
      vendorIdsFromGpuInfo({ gpuDevice: vendorIds.map((vendorId) => ({ vendorId })) }),
    );
  // The first case puts the integrated device before the discrete one, so the order must not
  // matter. An unrecognised id and an empty list both give 'unknown'.
  expect([tier(0x8086, 0x10de), tier(0x106b), tier(0x8086), tier(0x15ad), tier()]).toEqual([
    'discrete',
    'discrete',
    'integrated',
    'unknown',
    'unknown',
  ]);
});
