import { expect, test } from 'vitest';
import { compareRgbBuffers, diffHeatmap, percentile } from './color-metrics';

test('two buffers compare by every byte, and by eye when they differ', () => {
  const picture = Uint8Array.from({ length: 24 }, (_, i) => i * 10);
  const changed = picture.with(16, picture[16] + 1);
  expect(compareRgbBuffers(picture, picture.slice())).toMatchObject({
    identical: true,
    deltaE: { mean: 0, p99: 0, max: 0, sampled: 0 },
  });
  const compared = compareRgbBuffers(picture, changed, { width: 4, height: 2 });
  expect(compared).toMatchObject({
    maxAbsDiff: 1,
    diffPixels: 1,
    diffPixelPct: 12.5,
    maxDiffAtXY: { x: 1, y: 1 },
  });
  expect(compared.comparable && compared.deltaE.max).toBeGreaterThan(0);
  expect(compared.comparable && compared.deltaE.max).toBeLessThan(1);
  expect(compareRgbBuffers([0, 0, 0, 9, 9, 9], [6, 0, 0, 9, 9, 9])).toMatchObject({ meanAbsDiff: 1 });
  expect(compareRgbBuffers(picture, picture.subarray(0, 9))).toEqual({
    comparable: false,
    reason: '尺寸不同：24 vs 9 字节',
  });
  const map = diffHeatmap(
    Uint8Array.from([9, 9, 9, 9, 9, 9, 9, 9, 9]),
    Uint8Array.from([9, 9, 9, 9, 7, 9, 60, 9, 9]),
  );
  expect([...map]).toEqual([0, 0, 0, 48, 0, 207, 255, 0, 0]);
  expect([0, 1].map((p) => percentile([5, 1, 9, 3, 7], p))).toEqual([1, 9]);
  expect(percentile([], 0.99)).toBe(0);
});
