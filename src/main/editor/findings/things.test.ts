import { expect, test, vi } from 'vitest';
import { createLocalAdjustmentLayer } from '#shared/local-adjustment';
import type { ClickableThings } from '#shared/matte-types';

const mask = new Float32Array(100);
vi.mock('../../ai/model-process', () => ({ runModelTask: async () => ({ mask, width: 10, height: 10 }) }));
const { selectedThings } = await import('./things');

test('a thing picked in one photo is not whatever lies at its place in another', async () => {
  const samPoints = [{ x: 0.5, y: 0.5, label: 1 as const }];
  const layer = createLocalAdjustmentLayer('sam', 'pin', { samPoints, samShare: 0.02 });
  const selected = async (pixels: number) => {
    mask.fill(0).fill(1, 0, pixels);
    const { pin } = await selectedThings({} as ClickableThings, [layer]);
    return pin.data.reduce((sum, value) => sum + value, 0);
  };
  expect([await selected(3), await selected(60)]).toEqual([3, 0]);
  delete layer.samShare;
  expect(await selected(60)).toBe(60);
});
