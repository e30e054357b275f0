import { expect, test } from 'vitest';
import { CHARTS, highFrequencyChart, hslToRgb8 } from './charts';
import { shortHash } from './files';

test('each chart has the same pixels on every machine', () => {
  const hashes = CHARTS.map(({ id, build }) => [id, shortHash(build().rgb)]);
  expect(Object.fromEntries(hashes)).toEqual({
    patches24: '8b84d7b32124d9a0',
    grayramp21: 'f9951ed2dd17b3cd',
    skintone12: '49e669dd470d70f6',
    huesweep: '83894fb4465f268c',
    highfreq: '1d031511c1c9bd56',
    patches24_p3: '8b84d7b32124d9a0',
  });
});

test('the fine chart is made of stripes, lines, colours and dots', () => {
  const { rgb, width } = highFrequencyChart();
  const at = (x: number, y: number) => [...rgb.subarray(3 * (y * width + x), 3 * (y * width + x) + 3)];
  expect([0, 1].map((x) => at(x, 239)[0])).toEqual([255, 0]);
  expect([299, 300, 419].map((y) => at(7, y)[0])).toEqual([20, 235, 235]);
  expect([at(191, 480), at(192, 719)]).toEqual([
    [255, 0, 0],
    [0, 255, 0],
  ]);
  const dots = rgb.subarray(3 * 720 * width).filter((value) => value === 255);
  expect(dots).toHaveLength(3 * 994);
  expect([360, -360, 0].map((hue) => hslToRgb8(hue, 1, 0.5))).toEqual(Array(3).fill([255, 0, 0]));
});
