import { expect, test } from 'vitest';
import { FACE_SHAPE_PRESETS } from '#shared/face-shape-presets';
import { FACE_RESHAPE_DEFAULTS, type FaceReshapeKey } from '#shared/process-params';
import type { FaceReshapeOptions } from '#shared/reshape-engine';
import { faceMesh, isTwoWay } from '../../../../tests/support/face-mesh';
import { AS_FOUND, carryFurther } from '../stages/carry';
import { warpOf } from '../stages/warp-fields';
import { planFaceReshape } from './plan';

const PHOTO = { width: 600, height: 500 };
const KEYS = Object.keys(FACE_RESHAPE_DEFAULTS) as FaceReshapeKey[];

type Faces = Parameters<typeof planFaceReshape>[0]['faces'];

function plan(faces: Faces, sliders: object, options: FaceReshapeOptions = {}, grid = 96) {
  const params = { ...FACE_RESHAPE_DEFAULTS, ...sliders };
  return planFaceReshape({ faces, photo: PHOTO, params, grid, options });
}

/** How far each landmark of a face is moved, in pixels. */
function moves(fields: ReturnType<typeof plan>, { landmarks }: Faces[number]) {
  const moved = carryFurther(AS_FOUND, warpOf(fields)).points(landmarks);
  return Array.from(moved, (value, at) => (value - landmarks[at]) * (at % 2 ? PHOTO.height : PHOTO.width));
}

const farthest = (way: number[]) => Math.max(...way.map(Math.abs));

const face = faceMesh(PHOTO, { x: 300, y: 250, width: 150 });

test.each(KEYS)('"%s" moves the face alike on every grid, and the more the farther it goes', (key) => {
  const way = (value: number, grid?: number) => moves(plan([face], { [key]: value }, {}, grid), face);
  const file = way(1, 224);
  const along = (other: number[]) =>
    other.reduce((sum, value, at) => sum + value * file[at], 0) /
    file.reduce((sum, value) => sum + value * value, 0);
  expect(farthest(file)).toBeGreaterThan(1);
  for (const grid of [56, 96]) expect(Math.abs(along(way(1, grid)) - 1)).toBeLessThan(0.1);
  const steps = [0.2, 0.5, 0.8, 0.9].map((value) => along(way(value, 224)));
  expect([...steps, 1]).toEqual([...steps, 1].sort((a, b) => a - b));
});

/** The least that any small square of the picture keeps of its area. */
function leastArea(fields: ReturnType<typeof plan>) {
  const warp = warpOf(fields);
  const step = 4;
  const [columns, rows] = [PHOTO.width / step, PHOTO.height / step];
  const from = Array.from({ length: (columns + 1) * (rows + 1) }, (_, i) => {
    const [x, y] = [(i % (columns + 1)) / columns, Math.floor(i / (columns + 1)) / rows];
    const place = warp({ x, y });
    return [(place.x * PHOTO.width) / step, (place.y * PHOTO.height) / step];
  });
  let least = Infinity;
  for (let i = 0; i < from.length - columns - 2; i++) {
    if (i % (columns + 1) === columns) continue;
    const [a, b, c] = [from[i], from[i + 1], from[i + columns + 1]];
    least = Math.min(least, (b[0] - a[0]) * (c[1] - a[1]) - (b[1] - a[1]) * (c[0] - a[0]));
  }
  return least;
}

/** The same ones each time. */
function someSliders(seed: number) {
  let state = seed;
  const next = () => (state = (state * 48271) % 2147483647) / 2147483647;
  return Object.fromEntries(
    KEYS.map((key) => [key, isTwoWay(key) ? Math.round(3 * next() - 1.5) : Math.round(next())]),
  );
}

test.each([
  ['alone', [face]],
  ['tilted by the edge', [faceMesh(PHOTO, { x: 60, y: 420, width: 150, tilt: 0.5 })]],
  [
    'cheek to cheek',
    [-70, 70].map((x) => faceMesh(PHOTO, { x: 300 + x, y: 250, width: 140, tilt: x / 400 })),
  ],
])('a face %s never folds, and takes nothing from beyond the photo', (_, faces) => {
  for (let seed = 1; seed <= 6; seed++) {
    for (const reshapeKernel of ['mlsSimilarity', 'mlsRigid'] as const) {
      const fields = plan(faces, someSliders(seed), { reshapeKernel, multiFaceGuards: false });
      expect(leastArea(fields), JSON.stringify(someSliders(seed))).toBeGreaterThan(0);
      const warp = warpOf(fields);
      for (let at = 0; at <= 1; at += 0.02) {
        expect(warp({ x: 0, y: at }).x).toBeGreaterThan(-1e-6);
        expect(warp({ x: at, y: 1 }).y).toBeLessThan(1 + 1e-6);
      }
    }
  }
});

test.each(['grid', 'composite', 'off'] as const)('in mode "%s", who is not chosen keeps her face', (mode) => {
  const [one, other] = [-75, 75].map((x) => faceMesh(PHOTO, { x: 300 + x, y: 250, width: 150 }));
  const fields = plan(
    [one, other],
    { slimFace: 1, smallHead: 1 },
    { faceIndices: [0], reshapeGateMode: mode },
  );
  expect(farthest(moves(fields, one))).toBeGreaterThan(5);
  expect(farthest(moves(fields, other))).toBeLessThan(0.1);
});

const HALF = { slimFace: 0.5, slimJaw: 0.5, slimCheekbone: 0.5, slimTemple: 0.4, smallHead: 0.4 };

test('hair and ears beside a slimmer face stay as even as they were', () => {
  const warp = warpOf(plan([face], HALF, {}, 224));
  const line = Array.from({ length: 61 }, (_, i) => {
    const place = { x: (300 - 0.5 * 150) / PHOTO.width, y: (250 + i - 30) / PHOTO.height };
    return (warp(place).x - place.x) * PHOTO.width;
  });
  const waves = line.slice(7, -7).map((way, i) => way - (line[i] + line[i + 14]) / 2);
  expect(farthest(line)).toBeGreaterThan(10);
  expect(farthest(waves)).toBeLessThan(0.6);
});

test('ears keep their width, also at a strong mix, and what stands farther off keeps its place', () => {
  const everyday = [...FACE_SHAPE_PRESETS.map(({ values }) => values), { slimFace: 0.4 }, { smallHead: 0.4 }];
  for (const sliders of [...everyday, HALF]) {
    const warp = warpOf(plan([face], sliders));
    const [root, y] = [face.landmarks[2 * 454], face.landmarks[2 * 454 + 1]];
    /** Where in the new picture shows what lay that far beside the ear's root, both in face widths. */
    const landed = (widths: number) => {
      const from = { x: root + (widths * 150) / PHOTO.width, y };
      let place = from;
      for (let step = 0; step < 30; step++) {
        const shown = warp(place);
        place = { x: place.x + from.x - shown.x, y: place.y + from.y - shown.y };
      }
      return ((place.x - root) * PHOTO.width) / 150;
    };
    const wider = (landed(0.12) - landed(0)) / 0.12 - 1;
    expect(Math.abs(wider), JSON.stringify(sliders)).toBeLessThan(0.05);
    const farther = root + (0.3 * 150) / PHOTO.width;
    const moved = ((warp({ x: farther, y }).x - farther) * PHOTO.width) / 150;
    expect(Math.abs(moved)).toBeLessThan(sliders === HALF ? 0.01 : 1e-4);
  }
});

test('a face is given the same shape however it lies in the photo', () => {
  const sliders = { slimFace: 0.6, chin: 0.5, bigEye: 0.8 };
  const upright = moves(plan([face], sliders), face);
  for (const tilt of [0.35, Math.PI / 2]) {
    const tilted = faceMesh(PHOTO, { x: 300, y: 250, width: 150, tilt });
    const way = moves(plan([tilted], sliders), tilted);
    const [cos, sin] = [Math.cos(tilt), Math.sin(tilt)];
    const apart = way.map((value, at) =>
      at % 2
        ? value - cos * upright[at] - sin * upright[at - 1]
        : value - cos * upright[at] + sin * upright[at + 1],
    );
    expect(farthest(apart)).toBeLessThan(0.1);
  }
});

// Saved edits name their calibration and kernel. If one of these fails, what changed needs a calibration of its own.
test.each<[FaceReshapeOptions, number[]]>([
  [
    { reshapeKernel: 'mlsSimilarity' },
    [-0.03, 2.22, 8.26, -3.38, -6.17, 0.14, -0.02, 3.47, 0, -0.35, 1.03, -1.85, 4.04, -0.11],
  ],
  [
    { reshapeKernel: 'mlsRigid' },
    [-0.04, 2.27, 7.2, -2.65, -5.99, 0.11, -0.02, 2.97, -0.03, -0.44, 0.9, -1.73, 3.8, -0.09],
  ],
  [
    { reshapeKernel: 'tpsRegularized' },
    [-0.04, 3.11, 10.23, -4.27, -6.93, -0.02, -0.01, 3.73, -0.47, -1.07, 0.36, -1.97, 4.68, 0.47],
  ],
  [
    { reshapeKernel: 'mlsRigid', reshapeEvalLegacy: true },
    [-0.04, 1.13, 4.12, -1.25, -3.94, 0.15, -0.02, 1.43, 0.45, 0.04, 1.86, -0.78, 2.64, -0.25],
  ],
])('with %o, a saved edit looks as it always did', (options, known) => {
  const sliders = {
    slimFace: 0.5,
    slimJaw: 0.4,
    chin: 0.6,
    foreheadHeight: -0.5,
    bigEye: 0.6,
    smileCorner: 0.5,
  };
  const way = moves(plan([face], sliders, options, 224), face);
  const told = [152, 172, 454, 10, 159, 61, 205].flatMap((i) => [way[2 * i], way[2 * i + 1]]);
  told.forEach((value, at) => expect(value).toBeCloseTo(known[at], 1));
});
