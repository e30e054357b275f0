/*
 * Checks the geometry behind the closer look at faces with small hand-made masks, boxes and
 * meshes, without a model. The tests follow the order of that look: where to search, what to cut
 * out, which mesh to keep and which faces are the same.
 */
import { expect, test } from 'vitest';
import type { FaceGeom, NormRect } from '#shared/face-geom';
import {
  cropUpscaleFactor,
  dedupeNormRects,
  mapFlatLandmarksFromCrop,
  nmsFaceGeomsByCenter,
  normRectToPixelCrop,
  personMaskNormBBox,
  proposeHeadRoisFromPerson,
  selectBestFlatInRoi,
} from './face-landmarks-roi';

const rect = (left: number, top: number, right: number, bottom: number): NormRect => ({
  left,
  top,
  right,
  bottom,
});
/**
 * Two corner points are enough, as only the bounds of a mesh are compared.
 */
const mesh = (left: number, top: number, right: number, bottom: number) =>
  new Float32Array([left, top, right, bottom]);
const face = (centerX: number, chinY: number, width: number): FaceGeom => ({
  centerX,
  chinY,
  width,
  landmarks: new Float32Array(),
});

test('heads are looked for in the upper part of the person', () => {
  const mask = Array.from({ length: 100 }, (_, index) => {
    const [x, y] = [index % 10, Math.floor(index / 10)];
    return x >= 3 && x <= 6 && y >= 2 && y <= 8 ? 0.9 : 0;
  });
  // The last marked cells are column 6 and row 8; the edges lie one further, at 7/10 and 9/10.
  expect(personMaskNormBBox(mask, 10, 10)).toEqual(rect(0.3, 0.2, 0.7, 0.9));
  expect(personMaskNormBBox([0, 0, 0, 0], 2, 2)).toBeNull();
  const windows = proposeHeadRoisFromPerson(rect(0.3, 0.1, 0.7, 0.95));
  const rounded = windows.map(({ left, top, right, bottom }) =>
    [left, top, right, bottom].map((value) => Number(value.toFixed(3))),
  );
  // The person is 0.4 wide and 0.85 high, so the band starts at 0.3 - 0.18 * 0.4 = 0.228. The
  // square takes the width, as 0.36 * 0.85 = 0.306 is less.
  expect(rounded).toEqual([
    [0.228, 0.032, 0.772, 0.457],
    [0.3, 0.053, 0.7, 0.453],
  ]);
  const [first, beside] = [rect(0, 0, 0.5, 0.5), rect(0.1, 0, 0.6, 0.5)];
  // The first is thinner than 0.02. The third shares 0.49 / 0.51 = 0.96 with the one kept, above
  // 0.85; the last only 0.4 / 0.6 = 0.67.
  expect(dedupeNormRects([rect(0, 0, 0.01, 1), first, rect(0.01, 0, 0.51, 0.5), beside])).toEqual([
    first,
    beside,
  ]);
});

test('a face is cut out with a margin, enlarged, and its points lie on the photo again', () => {
  const box = rect(0.4, 0.1, 0.6, 0.35);
  // The box is 200 pixels each way, so a quarter adds 50 on each side.
  expect(normRectToPixelCrop(box, 1000, 800, 0.25)).toEqual(rect(350, 30, 650, 330));
  expect(normRectToPixelCrop(box, 1000, 800)).toEqual(rect(330, 10, 670, 350));
  // Seven pixels are too few, even though the margin would make the crop larger.
  expect(normRectToPixelCrop(rect(0, 0, 0.007, 0.5), 1000, 800, 2)).toBeNull();
  expect([cropUpscaleFactor(100, 80), cropUpscaleFactor(384, 1000)]).toEqual([4.8, 1]);
  // Across, 0.5 * 200 + 100 = 200 of 1000 pixels; down, 150 of 800.
  const [x, y] = mapFlatLandmarksFromCrop(new Float32Array([0.5, 0.5]), rect(100, 50, 300, 250), 1000, 800);
  expect([x, y]).toEqual([Math.fround(0.2), Math.fround(0.1875)]);
});

test('of the meshes around a box, only the one on it counts', () => {
  const box = rect(0.4, 0.2, 0.6, 0.45);
  const [own, other] = [mesh(0.42, 0.22, 0.58, 0.43), mesh(0.42, 0.55, 0.58, 0.75)];
  // The wrong mesh comes first, so order can't decide.
  expect(selectBestFlatInRoi([other, own], box)).toBe(own);
  expect(selectBestFlatInRoi([mesh(0.05, 0.8, 0.2, 0.95)], box)).toBeNull();
});

test('a face that was found twice counts once, and its neighbour in a group stays', () => {
  const wide = face(0.51, 0.41, 0.2);
  // The wider one is kept although it comes second.
  expect(nmsFaceGeomsByCenter([face(0.5, 0.4, 0.1), wide])).toEqual([wide]);
  const neighbours = [face(0.5, 0.4, 0.03), face(0.53, 0.4, 0.03)];
  // They are 0.03 apart: less than the default distance of 0.08, but more than 0.6 * 0.03 = 0.018,
  // which is all that counts at 0.
  expect(nmsFaceGeomsByCenter(neighbours)).toHaveLength(1);
  expect(nmsFaceGeomsByCenter(neighbours, 0)).toEqual(neighbours);
});
