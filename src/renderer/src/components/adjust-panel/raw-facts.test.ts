/*
 * Checks the lines of text made from a RAW file's metadata by comparing whole strings. It leans on
 * values beside each threshold and on metadata with most fields absent.
 */
import { expect, test } from 'vitest';
import type { RawSourceMeta } from '#shared/decode-types';
import { cameraLine, colorPathLine, colorWarning, denoiseLine, exposureLine } from './raw-facts';

/**
 * Lets a test name just the facts it needs; the rest are undefined at run time, as the functions
 * must cope with.
 */
const meta = (facts: Partial<RawSourceMeta>) => facts as RawSourceMeta;

test('the facts of a RAW file read as photographers write them, without what is unknown', () => {
  const shot = { iso: 100, aperture: 2.8, focalMm: 50, rawWidth: 7028, rawHeight: 4688 };
  const exposure = (shutter: number) => exposureLine(meta({ ...shot, shutter }));
  expect(exposure(1 / 200)).toBe('ISO 100 · f/2.8 · 1/200s · 50mm · 7028×4688');
  // 2.5 keeps a decimal, 15 is shown whole, and 0.3 becomes 1/3 because 1 / 0.3 = 3.33 rounds to
  // 3. The absent facts leave no separator behind.
  expect([2.5, 15, 0.3].map((shutter) => exposureLine(meta({ shutter })))).toEqual(['2.5s', '15s', '1/3s']);
  expect(cameraLine(meta({ make: '', model: '' }))).toBe('RAW');

  const developed = { decodeSource: 'libraw', colorPath: 'cam_matrix_v1', usedCameraMatrix: true } as const;
  // The scale is shown above 1.02, not at it.
  expect(colorPathLine(meta({ ...developed, exposureScale: 1.02 }))).toBe('矩阵:matrix · cam_matrix_v1');
  expect(colorPathLine(meta({ ...developed, exposureScale: 1.03 }))).toMatch(/ · 曝光归一×1\.03$/);
  expect(denoiseLine('medium', meta({ denoiseStrength: 0.456, denoisePath: 'classical_v2' }))).toBe(
    '降噪：中 · 强度 46% · 色度+亮度',
  );
  const warning = (colorMagentaIndex: number) =>
    colorWarning(meta({ decodeSource: 'libraw', colorWarning: '偏品红', colorMagentaIndex }))?.severe;
  expect([warning(4), warning(5)]).toEqual([false, true]);
});
