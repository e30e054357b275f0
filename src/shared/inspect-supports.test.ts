import { describe, expect, test } from 'vitest';
import type { BodyPoseGeom } from './body-pose';
import type { FaceGeom } from './face-geom';
import * as beauty from './inspect-beauty-coords';
import * as body from './inspect-body-slim-coords';
import * as clothing from './inspect-clothing-coords';
import * as image from './inspect-image-beautify-coords';
import * as lens from './inspect-lens-coords';
import * as local from './inspect-local-coords';
import * as reshape from './inspect-reshape-coords';
import type { ManualMask } from './local-adjustment';
import type { MattePlane } from './matte-types';

/** Of 16 × 12 cells. */
function plane(x0: number, x1: number, y0: number, y1: number): MattePlane {
  const inside = (i: number) => i % 16 >= x0 && i % 16 <= x1 && i >= 16 * y0 && i < 16 * (y1 + 1);
  return { data: Float32Array.from({ length: 192 }, (_, i) => Number(inside(i))), width: 16, height: 12 };
}

function face(centerX: number, width = 1 / 3): FaceGeom {
  const landmarks = new Float32Array(2 * 478).fill(0.45);
  for (let i = 0; i < landmarks.length; i += 2) landmarks[i] = centerX;
  const put = (index: number, x: number, y: number) => landmarks.set([x, y], 2 * index);
  put(10, centerX, 0.2);
  put(152, centerX, 0.7);
  put(234, centerX - width / 2, 0.45);
  put(454, centerX + width / 2, 0.45);
  return { centerX, chinY: 0.7, width, landmarks };
}

function pose(shift = 0): BodyPoseGeom {
  const keypoints = Float32Array.from({ length: 99 }, (_, i) => [0.5 + shift, 0.55, 0.9][i % 3]);
  const joints = {
    11: [0.4, 0.35],
    12: [0.6, 0.35],
    23: [0.42, 0.55],
    24: [0.58, 0.55],
    27: [0.44, 0.85],
    28: [0.56, 0.85],
  };
  for (const [joint, [x, y]] of Object.entries(joints)) keypoints.set([x + shift, y], 3 * Number(joint));
  const levels = { shoulderY: 0.35, hipY: 0.55, kneeY: 0.7, ankleY: 0.85 };
  return { keypoints, ...levels, maskData: new Float32Array(1), maskWidth: 1, maskHeight: 1 };
}

const blob = plane(6, 10, 4, 9);
const rect = (x: number, y: number, width: number, height: number) => ({ x, y, width, height });
const small = { frameWidth: 160, frameHeight: 120 };
const medium = { frameWidth: 640, frameHeight: 480, tileSize: 512 };
const overSeam = { ...medium, viewport: rect(480, 160, 64, 80) };
const sliver = { ...medium, viewport: rect(430, 160, 110, 80) };
const corner = { ...small, viewport: rect(0, 0, 16, 12) };
const middle = { ...small, viewport: rect(64, 40, 40, 32) };

const radial = (cx: number, outer: number) => ({ kind: 'radial', cx, cy: 0.5, inner: 0, outer }) as const;
const brush = (x: number, radius: number) =>
  ({ kind: 'brush', radius, strokes: [{ erase: false, points: [{ x, y: 0.5 }] }] }) as const;
const layer = (providerId: string, manualMask?: unknown) => ({
  id: 'a',
  providerId,
  manualMask,
  params: { exposure: 0.25 },
});
const withLayer = (mask: ManualMask) =>
  ({ localAdjustments: [layer(mask.kind === 'radial' ? 'radial-gradient' : mask.kind, mask)] }) as object;

test('areas are found in a view, and missed beside it', () => {
  expect(clothing.clothingMaskSupportPixelRect(blob, 160, 120, 8)).toEqual(rect(52, 32, 66, 76));
  const skinOnly = { skinAlpha: blob, faces: [] };
  const faceOnly = { skinAlpha: null, faces: [face(0.5)] };
  const both = { skinAlpha: blob, faces: [face(0.5)] };
  const person = plane(1, 14, 1, 10);
  const sky = plane(0, 15, 0, 2);
  const line = { kind: 'linear', x0: 0.5, y0: 0.55, x1: 0.5, y1: 0.9 } as const;
  const empty = { kind: 'brush', radius: 0.08, strokes: [] } as const;
  // The last stroke was a fine one.
  const refined = { ...brush(0.5, 0.01), strokes: [{ ...brush(0.5, 0).strokes[0], radius: 0.3 }] };
  const hits: [boolean, boolean][] = [
    [true, beauty.viewportHitsBeautySupport({ ...middle, ...skinOnly })],
    [true, beauty.viewportHitsBeautySupport({ ...small, viewport: rect(48, 32, 40, 32), ...faceOnly })],
    [false, beauty.viewportHitsBeautySupport({ ...corner, ...both })],
    [true, body.viewportHitsBodySlimSupport({ ...small, viewport: rect(56, 40, 48, 40), pose: pose() })],
    [false, body.viewportHitsBodySlimSupport({ ...corner, pose: pose() })],
    [true, clothing.viewportHitsClothingSupport({ ...middle, mask: blob })],
    [false, clothing.viewportHitsClothingSupport({ ...corner, mask: blob })],
    [true, reshape.viewportHitsFaceReshapeSupport({ ...middle, faces: [face(0.5)] })],
    [false, reshape.viewportHitsFaceReshapeSupport({ ...corner, faces: [face(0.5)] })],
    [true, image.viewportInsidePersonCore({ ...small, viewport: rect(64, 48, 24, 16), personMask: person })],
    [false, image.viewportInsidePersonCore({ ...corner, personMask: person })],
    [true, image.viewportHitsSkySupport({ ...small, viewport: rect(40, 8, 40, 16), skyMatte: sky })],
    [false, image.viewportHitsSkySupport({ ...small, viewport: rect(80, 100, 24, 16), skyMatte: sky })],
    [true, local.viewportHitsRadialSupport({ ...middle, def: radial(0.5, 0.35) })],
    [false, local.viewportHitsRadialSupport({ ...corner, def: radial(0.5, 0.12) })],
    [true, local.viewportHitsLinearSupport({ ...small, viewport: rect(64, 70, 32, 24), def: line })],
    [false, local.viewportHitsLinearSupport({ ...corner, def: line })],
    [true, local.viewportHitsBrushSupport({ ...middle, def: brush(0.5, 0.08) as never })],
    [false, local.viewportHitsBrushSupport({ ...corner, def: brush(0.5, 0.08) as never })],
    [false, local.viewportHitsBrushSupport({ ...middle, def: empty as never })],
    [
      true,
      local.viewportHitsBrushSupport({ ...small, viewport: rect(100, 50, 8, 8), def: refined as never }),
    ],
  ];
  expect(hits.map(([, hit]) => hit)).toEqual(hits.map(([expected]) => expected));

  const masks = { personMask: plane(4, 11, 4, 9), skyMatte: null, skinAlpha: null };
  const misses = (one: object, view: typeof corner) =>
    local.inspectLocalLayerMissesSupport(one as never, { ...view, masks });
  expect(misses(layer('subject'), corner)).toBe(true);
  expect(misses(layer('subject'), { ...small, viewport: rect(64, 48, 32, 24) })).toBe(false);
  expect(misses(layer('color-range'), corner), 'a range has no place').toBe(false);
});

describe('on tiles', () => {
  const halos = {
    beauty: (view: typeof overSeam, moved: boolean) => [
      beauty.inspectBeautyHaloForViewport({
        ...view,
        skinAlpha: moved ? plane(11, 14, 4, 9) : blob,
        faces: [],
      }),
      beauty.inspectBeautySupportHaloPx(640, 480, moved ? plane(11, 14, 4, 9) : blob, []),
    ],
    clothing: (view: typeof overSeam, moved: boolean) => [
      clothing.inspectClothingHaloForViewport({ ...view, mask: moved ? plane(11, 14, 4, 9) : blob }),
      clothing.inspectClothingSupportHaloPx(640, 480, moved ? plane(11, 14, 4, 9) : blob),
    ],
    body: (view: typeof overSeam, moved: boolean) => [
      body.inspectBodySlimHaloForViewport({ ...view, pose: pose(moved ? 0.3 : 0) }),
      body.inspectBodySlimSupportHaloPx(640, 480, pose(moved ? 0.3 : 0)),
    ],
    reshape: (view: typeof overSeam, moved: boolean) => [
      reshape.inspectReshapeHaloForViewport({ ...view, faces: [face(moved ? 0.8 : 0.5)] }),
      reshape.inspectReshapeSupportHaloPx(640, [face(0.5)]),
    ],
    radial: (view: typeof overSeam, moved: boolean) => {
      const params = withLayer(radial(moved ? 0.8 : 0.5, 0.35));
      return [
        local.inspectLocalHaloForViewport({ ...view, params }),
        local.inspectLocalSupportHaloPx({ ...view, params }),
      ];
    },
  };
  test.each(Object.entries(halos))(
    'an area of "%s" on a seam needs more around it, one far off too much',
    (_, halo) => {
      const [grown, base] = halo(overSeam, true) as number[];
      expect(grown).toBeGreaterThan(base);
      expect(halo(sliver, false)[0]).toBe('full-frame');
    },
  );

  test('large areas need the whole frame', () => {
    const large = [4000, 3000] as const;
    const wide = [face(0.5, 0.5)];
    const needs = (width: number, height: number) => [
      beauty.inspectBeautyNeedsFullFrame(width, height, null, wide),
      body.inspectBodySlimNeedsFullFrame(width, height, pose()),
      clothing.inspectClothingNeedsFullFrame(width, height, blob),
      image.inspectImageBeautifyNeedsFullFrame(width, height, plane(0, 15, 0, 2)),
      reshape.inspectReshapeNeedsFullFrame(width, wide),
    ];
    expect(new Set(needs(...large))).toEqual(new Set([true]));
    expect(new Set(needs(160, 120))).toEqual(new Set([false]));
    expect(local.inspectRadialNeedsFullFrame(...large, radial(0.5, 1))).toBe(true);
    expect(local.inspectRadialNeedsFullFrame(160, 120, radial(0.5, 0.35))).toBe(false);
    const painted = { params: withLayer(brush(0.5, 0.4) as never), frameWidth: 4000, frameHeight: 3000 };
    expect(local.canPlanInspectLocalTiles(painted)).toBe(false);
  });

  test('what lies in the frame keeps its place and its size in pixels', () => {
    const tile = [40, 30, 80, 60, 160, 120] as const;
    const moved = reshape.remapFaceGeomToTile(face(0.5), ...tile);
    const close = (value: number) => expect.closeTo(value, 5);
    expect(moved).toMatchObject({ centerX: close(0.5), chinY: close(0.9), width: close(2 / 3) });
    expect(moved.landmarks[2 * 234]).toBeCloseTo(1 / 6);
    const figure = body.remapBodyPoseToTile({ ...pose(), ankleY: -1 }, ...tile);
    expect(figure).toMatchObject({ shoulderY: close(0.2), hipY: close(0.6), ankleY: -1 });
    expect([...figure.keypoints.slice(33, 36)]).toEqual([close(0.3), close(0.2), close(0.9)]);
    expect(local.remapManualMaskToTile(radial(0.5, 0.35), ...tile)).toMatchObject({
      cx: close(0.5),
      outer: close(0.7),
    });
  });
});

test('the lens looks farthest from the corners', () => {
  const view = (
    rectangle: ReturnType<typeof rect>,
    frameWidth: number,
    frameHeight: number,
    strength: number,
  ) => ({
    rect: rectangle,
    frameWidth,
    frameHeight,
    strength,
  });
  expect(lens.mapLensDestToSource(49.5, 39.5, 100, 80, 0.4)).toEqual({ x: 49.5, y: 39.5 });
  expect(lens.inspectLensNeedsFullFrame(view(rect(0, 0, 64, 64), 4000, 3000, 1))).toBe(true);
  expect(lens.inspectLensNeedsFullFrame(view(rect(70, 50, 40, 32), 160, 120, 0.3))).toBe(false);
  expect(lens.haloForInspectLens(view(rect(0, 0, 64, 64), 4000, 3000, 1))).toBe(lens.MAX_INSPECT_LENS_HALO);
});
