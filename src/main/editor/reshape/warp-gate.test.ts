import { expect, test } from 'vitest';
import { measureGridBgFreeze } from './bg-freeze';
import {
  buildTopologyWarpGate,
  clampGridToIdentity,
  sampleWarpGate,
  type TopologyWarpGateOptions,
} from './warp-gate';

const SPOKES = 32;

/** A face about (50, 50) of 44 by 52 pixels, whose cheeks move inward by so much. */
function gate(travel: number, options: TopologyWarpGateOptions, mode: 'grid' | 'composite' = 'grid') {
  const angles = Array.from({ length: SPOKES }, (_, i) => (2 * Math.PI * i) / SPOKES);
  const x = angles.map((angle) => 50 + 22 * Math.cos(angle));
  const y = angles.map((angle) => 50 + 26 * Math.sin(angle));
  const moved = x.map(
    (at, i) => at - (Math.abs(Math.cos(angles[i])) > 0.4 ? Math.sign(at - 50) * travel : 0),
  );
  const core = { cx: 50, cy: 50, rx: 18, ry: 22 };
  return buildTopologyWarpGate(0, 0, 140, 140, core, x, y, moved, y, SPOKES, mode, options)!;
}

const WIDE = { falloffFace: true, falloffBandScale: 4, falloffBandMinPx: 8, falloffNeckExtend: 1.75 };
const TIGHT = { falloffFace: true, falloffBandScale: 1.15, falloffBandMinPx: 3, falloffNeckExtend: 1.1 };

test.each<[string, number, TopologyWarpGateOptions, [x: number, y: number], [least: number, most: number]]>([
  ['in the face', 8, WIDE, [50, 50], [1, 1]],
  ['where a cheek was', 10, { featherPx: 6 }, [33, 50], [0.95, 1]],
  ['above a forehead that rests', 10, { featherPx: 4 }, [50, 8], [0, 0.01]],
  ['under the chin', 8, { ...WIDE, maxContourDispPx: 8 }, [50, 86], [0.15, 0.95]],
  ['under the chin, without a band', 8, { featherPx: 4 }, [50, 86], [0, 0.01]],
  ['at the chest', 8, { ...WIDE, maxContourDispPx: 8 }, [50, 115], [0, 0.12]],
  ['beside a face that was only touched', 3, { ...TIGHT, maxContourDispPx: 6 }, [112, 50], [0, 0.01]],
])('%s, the warp shows as much as it should', (_, travel, options, [x, y], [least, most]) => {
  const share = sampleWarpGate(gate(travel, options), x, y);
  expect(share).toBeGreaterThanOrEqual(least);
  expect(share).toBeLessThanOrEqual(most);
  expect(sampleWarpGate(gate(travel, options, 'composite'), x, y)).toBeGreaterThanOrEqual(share);
});

test('a pull that leaks over the whole picture is held at the gate', () => {
  const n = 17;
  const at = (i: number) => (i * 100) / (n - 1);
  const gsx = Float32Array.from({ length: n * n }, (_, i) => at(i % n) - 6);
  const gsy = Float32Array.from({ length: n * n }, (_, i) => at(Math.floor(i / n)));
  const face = gate(6, { featherPx: 4 });
  const measure = () => measureGridBgFreeze(gsx, gsy, n, 0, 0, 100, 100, face);
  const { count, ...leaking } = measure();
  expect(count).toBeGreaterThan(10);
  expect(leaking).toEqual({ p99Px: 6, pass: false });
  clampGridToIdentity(gsx, gsy, n, 0, 0, 100, 100, face);
  expect(measure()).toEqual({ count, p99Px: 0, pass: true });
  expect(gsx[8 * n + 8]).toBe(44);
});
