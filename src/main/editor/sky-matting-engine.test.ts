import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { blueIsSky } from '../../../tests/support/sky-model';
import { skyMattingOnnxPath } from './sky-matting';
import { computeSkyMatte, downscaleRgbForSkyInference } from './sky-matting-engine';

const folder = mkdtempSync(join(tmpdir(), 'pellux-sky-'));
afterAll(() => rmSync(folder, { recursive: true }));
const standIn = join(folder, 'blue.onnx');
writeFileSync(standIn, blueIsSky());

const meanOf = (plane: Float32Array) => plane.reduce((sum, value) => sum + value, 0) / plane.length;

// Only its maker has the model itself.
test.each([standIn, skyMattingOnnxPath()].filter(existsSync))(
  '%s sees the sky above the land',
  async (path) => {
    const [width, height] = [320, 240];
    const rgb = Float32Array.from({ length: 3 * width * height }, (_, i) => {
      const row = Math.floor(i / 3 / width);
      return row < 0.4 * height ? [0.55, 0.72, 0.92][i % 3] : [0.25, 0.3, 0.2][i % 3] + 0.04 * ((i * 7) % 3);
    });
    const matte = await computeSkyMatte(path, rgb, width, height);
    expect(matte.width / matte.height).toBeCloseTo(width / height, 1);
    expect(matte.data).toHaveLength(matte.width * matte.height);
    expect(matte.data.every((value) => value >= 0 && value <= 1)).toBe(true);
    const quarter = matte.data.length / 4;
    expect(meanOf(matte.data.subarray(0, quarter))).toBeGreaterThan(meanOf(matte.data.subarray(-quarter)));
    await expect(computeSkyMatte(path, new Float32Array(10), 4, 4)).rejects.toThrow('10 values');
  },
);

test('no more of a photo goes to the sky model than it sees', () => {
  const small = new Float32Array(3 * 64 * 48);
  expect(downscaleRgbForSkyInference(small, 64, 48).rgb).toBe(small);
  const large = downscaleRgbForSkyInference(new Float32Array(3 * 2049 * 1366), 2049, 1366);
  expect([large.width, large.height, large.rgb.length]).toEqual([1280, 853, 3 * 1280 * 853]);
});
