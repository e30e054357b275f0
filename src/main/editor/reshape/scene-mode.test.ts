import { expect, test } from 'vitest';
import { FACE_RESHAPE_DEFAULTS } from '#shared/process-params';
import { faceMesh } from '../../../../tests/support/face-mesh';
import {
  applyMultiFaceReshapeGuards,
  classifyReshapeSceneMode,
  MULTI_FACE_SHAPE_SOFT_MAX,
} from './scene-mode';

test.each([
  ['single-isolated', 1, [[0.5, 0.22]]],
  [
    'single-isolated',
    1,
    [
      [0.5, 0.24],
      [0.82, 0.04],
    ],
  ],
  [
    'single-with-bystanders',
    1,
    [
      [0.5, 0.24],
      [0.82, 0.12],
    ],
  ],
  ['low-confidence', 1, [[0.5, 0.02]]],
  [
    'multi-separated',
    2,
    [
      [0.4, 0.16],
      [0.62, 0.15],
    ],
  ],
  [
    'multi-overlapping',
    2,
    [
      [0.48, 0.16],
      [0.55, 0.15],
    ],
  ],
])('"%s" is what %d of these faces make: %j', (mode, selectedCount, faces) => {
  const scene = faces.map(([cx, width]) => ({ cx, cy: 0.45, width }));
  expect(classifyReshapeSceneMode({ faces: scene, selectedCount })).toBe(mode);
});

test('faces that crowd each other are shaped less, but their eyes as much as ever', () => {
  const photo = { width: 600, height: 400 };
  const sliders = { ...FACE_RESHAPE_DEFAULTS, slimFace: 0.8, smallHead: 0.6, bigEye: 0.5 };
  const guarded = (apart: number, options?: { legacyHeadCouple: boolean }) => {
    const faces = [0, apart].map((x) => faceMesh(photo, { x: 150 + x, y: 200, width: 100 }));
    return applyMultiFaceReshapeGuards(sliders, faces, 600, 400, 2, options);
  };
  const [near, far] = [guarded(60), guarded(300)];
  expect(near.slimFace).toBeLessThan(far.slimFace);
  expect(far.slimFace).toBeLessThan(MULTI_FACE_SHAPE_SOFT_MAX.slimFace);
  expect([near.bigEye, far.bigEye, sliders.slimFace]).toEqual([0.5, 0.5, 0.8]);
  expect(guarded(300, { legacyHeadCouple: true }).smallHead).toBeLessThan(far.smallHead);
});
