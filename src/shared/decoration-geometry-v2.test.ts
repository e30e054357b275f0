import { expect, test } from 'vitest';
import type { DecorationAnchor } from './album-decoration-types';
import {
  createAnchoredGeometry,
  parseDecorationGeometryV2,
  resolveAnchoredDecorationRect,
} from './decoration-geometry-v2';

/** Anchor, width and inset; then what all clients of the service answer: x, y, width, height, inset. */
type Contract = [
  photo: [number, number],
  sticker: [number, number],
  geometry: [DecorationAnchor, number, number],
  rect: [number, number, number, number, number],
  wasFitted: boolean,
];

test.each<Contract>([
  [[1024, 682], [400, 100], ['top-left', 0.18, 0.06], [61.44, 61.44, 184.32, 46.08, 61.44], false],
  [[682, 1024], [400, 100], ['top-left', 0.18, 0.06], [61.44, 61.44, 184.32, 46.08, 61.44], false],
  [[600, 400], [400, 100], ['bottom-right', 0.18, 0.06], [456, 337, 108, 27, 36], false],
  [[4000, 800], [50, 50], ['top-left', 0.5, 0.1], [200, 200, 400, 400, 200], true],
  [[1000, 1000], [50, 50], ['top-right', 1, 0.06], [60, 60, 880, 880, 60], true],
  [[3000, 2000], [300, 600], ['bottom-left', 0.3, 0.2], [500, 500, 500, 1000, 500], true],
  [[1000, 1000], [200, 100], ['center', 1, 0], [0, 250, 1000, 500, 0], false],
  [[600, 1200], [300, 100], ['center', 0.6, 0.1], [120, 540, 360, 120, 120], true],
])('on a photo of %j, a sticker of %j with %j lies at %j', (photo, sticker, geometry, rect, wasFitted) => {
  const [photoWidth, photoHeight] = photo;
  const [stickerWidth, stickerHeight] = sticker;
  const sizes = { photoWidth, photoHeight, stickerWidth, stickerHeight };
  const found = resolveAnchoredDecorationRect({ geometry: createAnchoredGeometry(...geometry), ...sizes });
  const { x, y, width, height, inset } = found;
  for (const [index, value] of [x, y, width, height, inset].entries()) {
    expect(value).toBeCloseTo(rect[index], 6);
  }
  expect(found.wasFitted).toBe(wasFitted);
  for (const size of [0, -1, Infinity, NaN]) {
    const geometry = createAnchoredGeometry('center');
    expect(() => resolveAnchoredDecorationRect({ geometry, ...sizes, stickerHeight: size })).toThrow(
      'photo and sticker dimensions must be finite positives',
    );
  }
});

const valid = {
  version: 2,
  mode: 'anchored',
  anchor: 'bottom-right',
  widthLongEdgeRatio: 0.18,
  insetLongEdgeRatio: 0.06,
};

test.each([
  valid,
  { ...valid, widthLongEdgeRatio: 1, insetLongEdgeRatio: 0 },
  Object.assign(Object.create(null), valid),
])('%j is a geometry, as a record and as text', (geometry) => {
  const read = parseDecorationGeometryV2(geometry);
  expect(read).toEqual({ ...geometry });
  expect(read).not.toBe(geometry);
  expect(parseDecorationGeometryV2(JSON.stringify(geometry))).toEqual({ ...geometry });
});

test.each<[string, unknown]>([
  ['a sixth key', { ...valid, rotation: 0 }],
  ['a missing key', { version: 2, mode: 'anchored', anchor: 'center', widthLongEdgeRatio: 1 }],
  [
    'another key in its place',
    { version: 2, mode: 'anchored', anchor: 'center', widthLongEdgeRatio: 1, x: 0 },
  ],
  ['version 1', { ...valid, version: 1 }],
  ['a version as text', { ...valid, version: '2' }],
  ['another mode', { ...valid, mode: 'free' }],
  ['an unknown anchor', { ...valid, anchor: 'left' }],
  ['capitals', { ...valid, anchor: 'Center' }],
  ['no width', { ...valid, widthLongEdgeRatio: 0 }],
  ['too wide', { ...valid, widthLongEdgeRatio: 1.01 }],
  ['endless', { ...valid, widthLongEdgeRatio: Infinity }],
  ['no number', { ...valid, widthLongEdgeRatio: NaN }],
  ['a negative inset', { ...valid, insetLongEdgeRatio: -0.01 }],
  ['half of it inset', { ...valid, insetLongEdgeRatio: 0.5 }],
  ['a ratio as text', { ...valid, insetLongEdgeRatio: '0.06' }],
  ['a list', Object.values(valid)],
  ['an instance', Object.assign(new (class Geometry {})(), valid)],
  ['null', null],
  ['no JSON', '{"version":2'],
])('%s is refused', (_, value) => {
  expect(parseDecorationGeometryV2(value)).toBeNull();
});

test('a new geometry is checked', () => {
  expect(createAnchoredGeometry('bottom-right')).toEqual(valid);
  expect(() => createAnchoredGeometry('center', 0)).toThrow('invalid anchored decoration geometry');
});
