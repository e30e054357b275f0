import { expect, test } from 'vitest';
import { machineHandlers, previewMemoryHealth } from './machine-handlers';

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
