/*
 * Checks the rendering of a zoomed view in tiles: the pixels, the cache, the grid, the way back to
 * the source, the cache keys and the memory limits. Small synthetic pictures go through the real
 * tile code, with a blur or an identity function in place of the grade. The expected numbers
 * follow from the sizes chosen here, so a change of tile size, halo or picture size means working
 * them out again. Only the pan test carries state from step to step, in a single cache.
 */
import { expect, test } from 'vitest';
import { inspectGradeCacheKey } from './inspect-grade-cache-key';
import {
  inspectCacheBudgetBytes,
  estimateInspectRequestBytes,
  shouldAllowInspectRequest,
} from './inspect-memory-gate';
import {
  evaluateInspectPanStability,
  evaluateInspectTilePerf,
  inspectPanViewports,
} from './inspect-tile-perf';
import {
  createInspectTileCache,
  renderInspectViewport,
  resampleFloatMaskRect,
  resampleMaskRect,
  type RgbImage,
} from './preview-inspect-render';
import { extractRgbRect, mapDisplayedRectToSource, visibleInspectTiles } from './preview-inspect-tiles';
import { defaultGeometry } from './editor-types';

const GIB = 2 ** 30;
const rect = (x: number, y: number, width: number, height: number) => ({ x, y, width, height });

function pattern(width: number, height: number): RgbImage {
  // The same bytes on every run, with large steps between neighbours, so that a blur which reads
  // the wrong pixels gives a visibly different result.
  const rgb = Uint8Array.from({ length: 3 * width * height }, (_, i) => (i * 7919 + (i >> 5)) % 251);
  return { width, height, rgb };
}

/** Two pixels to each side. */
function blur({ width, height, rgb }: RgbImage): RgbImage {
  // Coordinates outside the picture take the nearest edge pixel. On a tile cut without a halo this
  // repeats the tile's own edge where the true neighbour should be read, and that makes the seam.
  const at = (x: number, y: number, c: number) =>
    rgb[3 * (Math.min(height - 1, Math.max(0, y)) * width + Math.min(width - 1, Math.max(0, x))) + c];
  const steps = [-2, -1, 0, 1, 2];
  const mean = (i: number) => {
    // The index counts bytes: at width 560, byte 1684 is channel 1 of pixel (1, 1).
    const [x, y] = [Math.floor(i / 3) % width, Math.floor(i / 3 / width)];
    return steps.reduce((sum, dy) => steps.reduce((row, dx) => row + at(x + dx, y + dy, i % 3), sum), 0) / 25;
  };
  return { width, height, rgb: rgb.map((_, i) => mean(i)) };
}

test('tiles with enough around them join without a seam', () => {
  // With tiles of 512, a width of 560 gives two tiles that meet at x = 512.
  const source = pattern(560, 24);
  const whole = rect(0, 0, 560, 24);
  const onTiles = (halo: number) =>
    renderInspectViewport({ source, viewport: whole, tileSize: 512, halo, processPadded: blur });
  // A halo of 8 covers the blur's reach of 2: pixel 511 needs column 513, and the left tile's
  // padding runs to 519.
  expect(onTiles(8).rgb).toEqual(blur(source).rgb);
  // Columns 500 to 523 lie on both sides of the join, the only place where a missing halo shows.
  const band = (image: RgbImage) => extractRgbRect(image.rgb, 560, 24, rect(500, 0, 24, 24));
  expect(band(onTiles(0))).not.toEqual(band(blur(source)));
});

test('a pan finds its neighbours at hand, and the cache within its bound', () => {
  // A full tile takes 3 * 512 * 160 = 245,760 bytes, so the bound of 524,288 holds two of them but
  // not three.
  const cache = createInspectTileCache<Uint8Array>(512 * 1024);
  const work = {
    source: pattern(4000, 160),
    tileSize: 512,
    halo: 0,
    cache,
    processPadded: (tile: RgbImage) => tile,
  };
  renderInspectViewport({ ...work, viewport: rect(0, 0, 40, 40), prefetchNeighbors: true });
  // The view touches only the first tile. Of its four neighbours just the right one lies in the
  // frame, which makes two tiles.
  expect(cache.usedBytes()).toBe(2 * 3 * 512 * 160);
  expect(cache.get('t512:1,0')).toHaveLength(3 * 512 * 160);
  const views = inspectPanViewports({
    imageWidth: 4000,
    imageHeight: 160,
    viewportWidth: 40,
    viewportHeight: 40,
  });
  expect([views.length, views[0], views.at(-1)]).toEqual([60, rect(0, 0, 40, 40), rect(3960, 120, 40, 40)]);
  // The cache is shared by all steps, so each sample shows what remains after older tiles have
  // made way.
  const usedBytesSamples = views.map((viewport) => {
    renderInspectViewport({ ...work, viewport });
    return cache.usedBytes();
  });
  const pan = { usedBytesSamples, maxBytes: 512 * 1024, oneTileBytes: 3 * 512 * 160 };
  expect(evaluateInspectPanStability(pan)).toEqual({ withinBudget: true, plateaued: true });
  // A cache that never drops anything: from step 3 on, 737,280 bytes and more exceed the bound.
  const growing = { ...pan, usedBytesSamples: views.map((_, step) => step * pan.oneTileBytes) };
  expect(evaluateInspectPanStability(growing)).toEqual({ withinBudget: false, plateaued: false });
  cache.clear();
  expect([cache.usedBytes(), cache.get('t512:1,0')]).toEqual([0, undefined]);
});

test('a part of a mask is what lies under it', () => {
  const bytes = (part: ReturnType<typeof rect>) =>
    resampleMaskRect(Uint8Array.of(10, 20, 30, 40), 2, 2, 100, 100, part);
  // Index 49 is the end of the first row: floor(49.5 * 2 / 100) = 0 picks cell 10, while column 50
  // gives floor(50.5 * 2 / 100) = 1 and cell 20.
  expect([bytes(rect(0, 0, 50, 50))[49], bytes(rect(50, 0, 50, 50))[0]]).toEqual([10, 20]);
  const floats = (part: ReturnType<typeof rect>) =>
    resampleFloatMaskRect(Float32Array.of(1, 0, 1, 0), 2, 2, 100, 100, part)[0];
  expect(floats(rect(0, 0, 40, 40))).toBeGreaterThan(0.9);
  expect(floats(rect(80, 0, 20, 20))).toBeLessThan(0.1);
});

test('the grid ends with the frame, and each part leads back to the source', () => {
  const tiles = visibleInspectTiles({
    imageWidth: 2000,
    imageHeight: 1200,
    viewport: rect(500, 10, 40, 20),
    tileSize: 512,
    halo: 32,
  });
  // The view spans columns 500 to 539 and so touches two tiles. The first has padding only to the
  // right and below (512 + 32 = 544), the second also to the left (32 + 512 + 32 = 576).
  expect(tiles.map(({ id, core, padded }) => [id, core, padded])).toEqual([
    ['t512:0,0', rect(0, 0, 512, 512), rect(0, 0, 544, 544)],
    ['t512:1,0', rect(512, 0, 512, 512), rect(480, 0, 576, 544)],
  ]);
  const crop = { x: 0.25, y: 0.1, width: 0.5, height: 0.5 };
  expect(mapDisplayedRectToSource(rect(0, 0, 10, 8), { crop }, 1000, 800)).toEqual(rect(250, 80, 10, 8));
  // After the quarter turn, the top-left corner of the displayed frame shows the bottom-left
  // corner of the source.
  expect(mapDisplayedRectToSource(rect(0, 0, 10, 10), { rotation: 90 }, 100, 50)).toEqual(
    rect(0, 40, 10, 10),
  );
  // The straightened frame grows to about 100 * (cos 15° + sin 15°) = 122.5 a side, so a patch
  // around 61.5 is its middle and must lead to the source's middle at 50.
  const { x, y, width, height } = mapDisplayedRectToSource(
    rect(60, 60, 3, 3),
    { straightenDeg: 15 },
    100,
    100,
  );
  expect(Math.hypot(x + width / 2 - 50, y + height / 2 - 50)).toBeLessThan(1);
});

test('each thing that a tile depends on gives it another key', () => {
  const record = {
    tileId: 't512:0,0',
    sourcePath: 'a',
    params: { exposure: 0.2 },
    geometry: defaultGeometry(),
    displayedWidth: 10,
    displayedHeight: 10,
    halo: 32,
    maskRevision: 'm1',
  };
  // The empty change stands for the record itself, so the count of distinct keys also proves that
  // each other change differs from it.
  const others = [
    { params: { exposure: 0.3 } },
    { params: { exposure: 0.2, lensDistortion: 0.1 } },
    { geometry: { ...defaultGeometry(), rotation: 90 as const } },
    { halo: 0 },
    { maskRevision: 'm2' },
    { bindRevision: 'f1' },
    { tileId: 't512:1,0' },
    {},
  ];
  expect(new Set(others.map((change) => inspectGradeCacheKey({ ...record, ...change }))).size).toBe(
    others.length,
  );
  expect(inspectGradeCacheKey({ ...record })).toBe(inspectGradeCacheKey(record));
});

test('memory decides what is begun', () => {
  expect([8, 16, 32].map((gib) => inspectCacheBudgetBytes(gib * GIB) / 2 ** 20)).toEqual([64, 128, 128]);
  const admit = (pressure: boolean, side: number) =>
    shouldAllowInspectRequest({
      pressure,
      requestBytes: estimateInspectRequestBytes({ viewport: { width: side, height: side } }),
      cacheBudgetBytes: inspectCacheBudgetBytes(8 * GIB),
    }).reason;
  // Pressure is reported first, even for a request that would be refused for its size as well.
  expect([admit(true, 8000), admit(false, 8000), admit(false, 800)]).toEqual([
    'memory-pressure',
    'working-set',
    null,
  ]);
  const view = { viewportWidth: 800, viewportHeight: 600 };
  // For 800 * 600 = 480,000 pixels this is 12 bytes and 3 floats a pixel. The bad case below has
  // 1000 bytes and 150 floats a pixel, and there each verdict must turn false.
  const good = { ...view, firstMs: 80, warmMs: 20, requestBytes: 12 * 480_000, destFloats: 1_440_000 };
  expect(Object.values(evaluateInspectTilePerf(good)).every(Boolean)).toBe(true);
  const bad = { ...view, firstMs: 900, warmMs: 950, requestBytes: 480_000_000, destFloats: 72_000_000 };
  expect(Object.values(evaluateInspectTilePerf(bad)).some(Boolean)).toBe(false);
});
