import { expect, test } from 'vitest';
import {
  defaultExportWatermark,
  parseExportWatermark,
  watermarkPresetOffsets,
  watermarkRect,
} from './export-watermark';

test('presets keep their distance from the edges', () => {
  const offsets = (...args: Parameters<typeof watermarkPresetOffsets>) =>
    Object.values(watermarkPresetOffsets(...args)).map((value) => Number(value.toFixed(4)));
  expect([
    offsets('top-right'),
    offsets('bottom-left'),
    offsets('center', 0.2),
    offsets('bottom-right', 0.5),
    offsets('bottom-right', -1),
  ]).toEqual([
    [0.925, 0.075],
    [0.075, 0.925],
    [0.5, 0.5],
    [0.55, 0.55],
    [1, 1],
  ]);
});

test('a stored record keeps what is usable in it', () => {
  const stored = { enabled: 1, imagePath: '/logo.png', opacity: '0.5', scale: 0.2, position: 'middle' };
  expect(parseExportWatermark({ ...stored, offsetX: 0.3 })).toEqual({
    ...defaultExportWatermark(),
    enabled: true,
    imagePath: '/logo.png',
    scale: 0.2,
    offsetX: 0.925,
    offsetY: 0.925,
  });
  expect(parseExportWatermark({ offsetX: 0.3, offsetY: 0 })).toMatchObject({ offsetX: 0.3, offsetY: 0 });
  expect(parseExportWatermark('{}')).toEqual(defaultExportWatermark());
});

test.each([
  [
    { offsetX: 0, offsetY: 0 },
    { x: 0, y: 0 },
  ],
  [
    { offsetX: 1, offsetY: 4 },
    { x: 5600, y: 3800 },
  ],
  [
    { offsetX: 0.5, offsetY: 0.25 },
    { x: 2800, y: 950 },
  ],
])('the logo lies inside the picture at %j', (offsets, corner) => {
  const watermark = { ...defaultExportWatermark(), scale: 0.1, ...offsets };
  const rect = watermarkRect({ width: 6000, height: 4000 }, { width: 800, height: 400 }, watermark);
  expect(rect).toEqual({ ...corner, width: 400, height: 200 });
});
