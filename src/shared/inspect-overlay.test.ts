/*
 * Checks when the overlay asks for a sharper piece of a zoomed photo, how edits are graded for
 * tiles, and the helpers for places, pixels and tokens. Most planning cases start from one input
 * that does lead to a request and change a field or two, so a null result can be put down to that
 * change. The grading table runs the classifier directly, first without plans and then with them.
 */
import { expect, test } from 'vitest';
import { defaultGeometry, type EditGeometry } from './editor-types';
import { classifyInspectGrade, inspectLocalLayersCanReuseGlobalMask } from './inspect-grade-classify';
import {
  extractRgbaViewport,
  inspectOverlayBindToken,
  inspectOverlayGeometryToken,
  planInspectOverlayRequest,
  scalePixelRect,
  shouldResyncInspectOverlayOnBind,
  visiblePreviewRectFromScroll,
  type InspectPlanInput,
} from './inspect-overlay';
import type { ProcessParams } from './process-params';

const geometry = (changes: Partial<EditGeometry> = {}): EditGeometry => ({
  ...defaultGeometry(),
  ...changes,
});
const input: InspectPlanInput = {
  sourcePath: '/tmp/a.jpg',
  params: { exposure: 0.2 } as ProcessParams,
  geometry: geometry(),
  zoomMode: 'custom',
  zoomPercent: 400,
  physicalStageEdge: 1400,
  previewLongEdge: 1920,
  previewDisplay: { width: 1920, height: 1280 },
  scroll: { scrollLeft: 0, scrollTop: 0, viewWidth: 800, viewHeight: 600 },
  sourceWidth: 6000,
  sourceHeight: 4000,
};
/**
 * Of a source 6000 px wide this leaves 900, fewer than the preview's 1920, which the case of the
 * small committed crop relies on.
 */
const crop = { x: 0.2, y: 0.2, width: 0.15, height: 0.15 };
const layers = (...providers: string[]) => ({
  localAdjustments: providers.map((providerId) => ({
    id: providerId,
    providerId,
    params: { exposure: 0.2 },
  })),
});

test('the visible part of a zoomed photo is asked for, with the crop once it counts', () => {
  // At 400 % a pane of 800 x 600 shows 200 x 150 preview pixels.
  expect(planInspectOverlayRequest(input)).toEqual({
    sourcePath: '/tmp/a.jpg',
    viewport: { x: 0, y: 0, width: 200, height: 150 },
    params: input.params,
    geometry: geometry(),
    previewSize: { width: 1920, height: 1280 },
  });
  // `cropCommitted` is left out, so the crop counts as still being drawn and is taken off the
  // request.
  const uncommitted = planInspectOverlayRequest({ ...input, geometry: geometry({ crop }) });
  expect(uncommitted!.geometry.crop).toBeNull();
});

// The crop tool's case also sets `cropCommitted`, so that the open tool alone has to stop the
// request.
test.each<[string, Partial<InspectPlanInput>]>([
  ['an unknown source', { sourceWidth: 0, sourceHeight: 0 }],
  ['a RAW file', { sourcePath: '/tmp/shot.ARW' }],
  ['a comparison', { compareEnabled: true }],
  ['little memory', { memoryPressure: true }],
  ['a crop with fewer pixels than the preview', { geometry: geometry({ crop }), cropCommitted: true }],
  ['the crop tool', { cropCommitted: true, cropUi: true }],
  ['a source no larger than the preview', { sourceWidth: 1200, sourceHeight: 800 }],
  ['a fitted picture', { zoomMode: 'fit' }],
  ['a zoom that the preview can serve', { zoomPercent: 100 }],
])('nothing is asked for with %s', (_, changes) => {
  expect(planInspectOverlayRequest({ ...input, ...changes })).toBeNull();
});

// Some of these edits are graded 'full-frame' in the next table when no plan is given. The page
// takes each plan that the edit uses as possible and leaves the final word to the main process, so
// it must still ask.
test.each<object>([
  { slimFace: 0.4 },
  { bodySlim: 0.35 },
  { clothingFineWrinkleStrength: 0.4 },
  { skinRetouchStrength: 0.5 },
  { bgReplaceColor: '#445566' },
  { lensDistortion: 0.25 },
  { vignette: -0.35 },
  layers('subject'),
  layers('lips'),
])('the page asks whatever the edit is: %o', (params) => {
  expect(planInspectOverlayRequest({ ...input, params: params as ProcessParams })).not.toBeNull();
});

// Each row holds the edit, its grade without plans, and optionally its grade with the plans that
// follow. Lips stay 'full-frame' with global masks and need local tiles to become 'pixel'.
test.each<[object, string, string?, object?]>([
  [{ exposure: 0.4, saturation: 0.2 }, 'pixel'],
  [{ vignette: -0.2 }, 'pixel'],
  [{ dehaze: 0.2 }, 'spatial-color'],
  [{ vignette: -0.2, lensDistortion: 0.2 }, 'spatial-color'],
  [{ slimFace: 0.3 }, 'full-frame', 'spatial-color', { planReshapeTiles: true }],
  [{ bodySlim: 0.2 }, 'full-frame', 'spatial-color', { planBodySlimTiles: true }],
  [{ clothingFineWrinkleStrength: 0.4 }, 'full-frame', 'spatial-color', { planClothingTiles: true }],
  [{ skinRetouchStrength: 0.4 }, 'full-frame', 'spatial-color', { planBeautyTiles: true }],
  [{ skyReplacePreset: 'blue' }, 'full-frame', 'spatial-color', { planImageBeautifyTiles: true }],
  [{ localAdjustments: [{ id: 'a' }] }, 'full-frame'],
  [layers('subject'), 'full-frame', 'pixel', { globalMasks: true }],
  [layers('lips'), 'full-frame', 'full-frame', { globalMasks: true }],
  [layers('lips'), 'full-frame', 'pixel', { planLocalTiles: true }],
])('%o is graded as "%s", and as "%s" with %o', (params, kind, planned, plans) => {
  expect(classifyInspectGrade({ params })).toBe(kind);
  if (planned) expect(classifyInspectGrade({ params, ...plans })).toBe(planned);
});

test('places, pixels and tokens', () => {
  // A subject layer with exposure alone can use the global mask, as the table shows; the blur is
  // what rules it out here.
  const blurred = { localAdjustments: [{ id: 'a', providerId: 'subject', radialBlurAmount: 0.4 }] } as object;
  expect(inspectLocalLayersCanReuseGlobalMask(blurred)).toBe(false);
  const pane = { scrollLeft: 0, scrollTop: 0, viewWidth: 400, viewHeight: 400 };
  const seen = visiblePreviewRectFromScroll({
    ...pane,
    zoomPercent: 200,
    previewWidth: 1000,
    previewHeight: 800,
  });
  expect(seen).toEqual({ x: 0, y: 0, width: 200, height: 200 });
  const half = { x: 0, y: 0, width: 100, height: 50 };
  expect(scalePixelRect(half, { width: 200, height: 100 }, { width: 400, height: 200 })).toEqual({
    ...half,
    width: 200,
    height: 100,
  });
  // Four RGB pixels in two rows. The viewport starts at the second column and asks for a width of
  // 5, which is cut to 1, so green and the last pixel remain. NaN must come out as 0, and alpha as
  // 255.
  const colours = Float32Array.of(1, 0, 0, 0, 1, 0, 0, 0, 1, 1, 1, NaN);
  expect(extractRgbaViewport(colours, 2, 2, { x: 1, y: 0, width: 5, height: 2 })).toEqual({
    rgba: Uint8ClampedArray.of(0, 255, 0, 255, 255, 255, 0, 255),
    width: 1,
    height: 2,
    previewViewport: { x: 1, y: 0, width: 1, height: 2 },
  });

  const tokens = [geometry(), geometry({ rotation: 90 }), geometry({ straightenDeg: 4 }), geometry({ crop })];
  // Five tokens with four values: different edges must tell frames apart, while equal geometry
  // must give the same token again.
  expect(new Set([...tokens, geometry()].map((one) => inspectOverlayGeometryToken(one))).size).toBe(4);
  expect(inspectOverlayGeometryToken(geometry(), true)).not.toBe(inspectOverlayGeometryToken(geometry()));
  const [prevToken, nextToken] = [
    inspectOverlayBindToken({}),
    inspectOverlayBindToken({ faceCount: 1, skinReady: true }),
  ];
  // Fields left out read as 0; a face count of 1 shows after `f`, and ready skin after `k`.
  expect([prevToken, nextToken]).toEqual(['f0p0c0m0k0y0', 'f1p0c0m0k1y0']);
  // The tokens differ in all four cases, so the edit decides: slimming and lips depend on what was
  // found in the photo, exposure and a radial gradient don't.
  const asksAgain = (params: object) => shouldResyncInspectOverlayOnBind({ prevToken, nextToken, params });
  expect(
    [{ slimFace: 0.4 }, layers('lips'), { exposure: 0.2 }, layers('radial-gradient')].map(asksAgain),
  ).toEqual([true, true, false, false]);
});
