import { expect, test } from 'vitest';
import type { FaceGeom } from '#shared/face-geom';
import { FACE_RESHAPE_DEFAULTS, type FaceReshapeProcessParams } from '#shared/process-params';
import type { FaceReshapeOptions } from '#shared/reshape-engine';
import { faceMesh } from '../../../tests/support/face-mesh';
import { applyFaceReshape, getLastFaceReshapePerfReport } from './face-reshape';

type Sliders = Partial<FaceReshapeProcessParams>;

/** Only the face's outermost landmarks and its nose are known; all others lie in one place. */
function bareFace(x: number, y: number, halfWidth: number, halfHeight: number): FaceGeom {
  const landmarks = new Float32Array(2 * 478).fill(0.5);
  const place = (landmark: number, px: number, py: number) => landmarks.set([px, py], 2 * landmark);
  place(4, x, y);
  place(10, x, y - halfHeight);
  place(152, x, y + halfHeight);
  place(234, x - halfWidth, y);
  place(454, x + halfWidth, y);
  return { centerX: x, chinY: y + halfHeight, width: 2 * halfWidth, landmarks };
}

function picture(width: number, height: number, colour: (x: number, y: number) => number[]) {
  const rgb = new Float32Array(3 * width * height);
  for (let i = 0; i < width * height; i++) rgb.set(colour(i % width, Math.floor(i / width)), 3 * i);
  const at = (pixels: Float32Array, x: number, y: number) => [
    ...pixels.subarray(3 * (y * width + x), 3 * (y * width + x) + 3),
  ];
  const reshape = (faces: FaceGeom[], sliders: Sliders, grid?: number, options?: FaceReshapeOptions) =>
    applyFaceReshape(rgb, width, height, faces, { ...FACE_RESHAPE_DEFAULTS, ...sliders }, grid, options);
  return { rgb, at, reshape };
}

test.each([
  [1, 220],
  [-1, 200],
])('a chin at %d moves its tip, and nothing far from it', (chin, y) => {
  const { rgb, at, reshape } = picture(300, 300, (px, py) =>
    Math.hypot(px - 150, py - 210) <= 6 ? [1, 0, 0] : [0.4, 0.4, 0.4],
  );
  const bent = reshape([bareFace(0.5, 0.45, 1 / 6, 0.25)], { chin }, 200);
  const [red, green, blue] = at(bent, 150, y);
  expect(red).toBeGreaterThan(Math.max(0.4, green, blue) + 0.05);
  for (const [px, py] of [
    [10, 10],
    [250, 250],
  ])
    expect(at(bent, px, py)).toEqual(at(rgb, px, py));
});

test('the shirt stays, whatever the face does', () => {
  const { rgb, at, reshape } = picture(120, 120, (x, y) => [x / 120, y / 120, 0.35]);
  const strong = { slimFace: 1, slimJaw: 1, slimCheekbone: 1 };
  const bent = reshape([bareFace(0.5, 0.38, 0.12, 0.144)], strong, 64, { multiFaceGuards: false });
  expect(bent).not.toBe(rgb);
  for (let x = 20; x <= 96; x += 4) expect(at(bent, x, 110)).toEqual(at(rgb, x, 110));
});

test('only around a face that was bent, single specks in bright ground go', () => {
  const specks = [60, 180].map((x) => ({ x: x + 27, y: 60 }));
  const { at, reshape } = picture(240, 120, (x, y) =>
    specks.some((speck) => speck.x === x && speck.y === y) ? [0.4, 0.4, 0.4] : [0.95, 0.95, 0.95],
  );
  const faces = [60, 180].map((x) => faceMesh({ width: 240, height: 120 }, { x, y: 60, width: 50 }));
  const bent = reshape(faces, { slimFace: 0.5 }, 64, { faceIndices: [0], reshapeGateMode: 'off' });
  expect(specks.map(({ x, y }) => at(bent, x, y)[0] > 0.9)).toEqual([true, false]);
});

test.each<[string, FaceGeom[], Sliders, FaceReshapeOptions?]>([
  ['no slider moved', [bareFace(0.5, 0.5, 0.2, 0.2)], {}],
  ['nobody there', [], { slimFace: 1 }],
  ['nobody chosen', [bareFace(0.5, 0.5, 0.2, 0.2)], { slimFace: 1 }, { faceIndices: [-1] }],
  [
    'too few landmarks',
    [{ centerX: 0.5, chinY: 0.7, width: 0.2, landmarks: new Float32Array(200) }],
    { slimFace: 1 },
  ],
])('with %s, the pixels given come back', (_, faces, sliders, options) => {
  const { rgb, reshape } = picture(60, 60, () => [0.5, 0.5, 0.5]);
  expect(reshape(faces, sliders, undefined, options)).toBe(rgb);
});

test('a plan serves other pixels, but no other face or slider', () => {
  const photo = { width: 160, height: 200 };
  const face = (x: number) => faceMesh(photo, { x, y: 100, width: 60 });
  const [one, other] = [0.3, 0.6].map((v) => picture(160, 200, (x) => [v + x / 1000, v, v]));
  const hits: boolean[] = [];
  const run = (on: typeof one, x: number, slimFace: number) => {
    const bent = on.reshape([face(x)], { slimFace });
    hits.push(getLastFaceReshapePerfReport()!.cacheHit);
    return bent;
  };
  const first = run(one, 80, 0.06);
  expect(run(other, 80, 0.06)).not.toEqual(first);
  run(one, 80, 0.2);
  run(one, 67, 0.06);
  run(one, 80, 0.06);
  expect(hits).toEqual([false, true, false, false, true]);
});
