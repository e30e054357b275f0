/*
 * Checks that a part of a photo graded tile by tile has the same pixels as that part of the whole
 * photo graded at once. A noisy JPEG is written to a temporary folder first, and most tests read
 * it both through the tiles and through the full-resolution path, then compare the largest
 * difference of a value. The decoders are spied on, so that some tests can count decodes as well.
 * The tile cache of the module and the open preview session outlive a single test, which is why
 * tests that count decodes or compare renders reset the cache first.
 */
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import type { BodyPoseGeom } from '#shared/body-pose';
import { defaultGeometry, type EditGeometry } from '#shared/editor-types';
import { createLocalAdjustmentLayer } from '#shared/local-adjustment';
import { unpackPixels } from '#shared/packed-pixels';
import { createInspectTileCache } from '#shared/preview-inspect-render';
import { extractFloatRect, type PixelRect } from '#shared/preview-inspect-tiles';
import { BODY_SLIM_DEFAULTS, FACE_RESHAPE_DEFAULTS, type ProcessParams } from '#shared/process-params';
import type { Size } from '#shared/rect';
import { faceMesh } from '../../../tests/support/face-mesh';
import { drawPortrait } from '../../../tests/support/portrait';
import { decodeFullResSource } from './decode-preview';
import { decodePreviewSourceIsolated, decodeRegionIsolated } from './decode-preview-process-host';
import { renderFullResolution } from './export-render';
import { applyGeometry, placementOf } from './geometry';
import { hairMattingOnnxPath } from './hair-matting';
import {
  gradeInspectViewport,
  gradeInspectViewportFromFile,
  handleGradeInspectViewportIpc,
} from './inspect-tile-grade';
import { resetInspectTileCache } from './inspect-tile-cache';
import { paintView } from './inspect/paint-view';
import * as preview from './preview-session';
import { activeSession } from './session/state';
import { applyEdit } from './stages/apply-edit';
import { isYunetBundled } from './yunet-face-detector';

// With spy the real functions still run and their calls are recorded, so the tests decode real
// files and can still count how often.
vi.mock('./decode-preview-process-host', { spy: true });
const decode = vi.mocked(decodeRegionIsolated);
const decodeWhole = vi.mocked(decodePreviewSourceIsolated);

const folder = mkdtempSync(join(tmpdir(), 'pellux-tiles-'));
const photo = join(folder, 'photo.jpg');
/**
 * The size as stored. Orientation 6 turns the picture by a quarter, so everything below that
 * speaks of the photo upright uses 1000 by 1500.
 */
const [WIDTH, HEIGHT] = [1500, 1000];

beforeAll(async () => {
  // The waves stay within 120 ± 70 and the last term adds 0 to 30, so values run from 50 to 220
  // and never wrap in a byte. The term with 7919 is noise that is the same in each run, which
  // gives denoising and sharpening something to work on. The phase i % 3 makes the three channels
  // differ.
  const pixels = Uint8Array.from({ length: 3 * WIDTH * HEIGHT }, (_, i) => {
    const [x, y] = [Math.floor(i / 3) % WIDTH, Math.floor(i / 3 / WIDTH)];
    return 120 + 70 * Math.sin(x / 9 + (i % 3)) * Math.cos(y / 13) + ((i * 7919) % 31);
  });
  const picture = sharp(pixels, { raw: { width: WIDTH, height: HEIGHT, channels: 3 } });
  // Stored lying, as cameras do with what they took upright.
  await picture.jpeg({ quality: 95 }).withMetadata({ orientation: 6 }).toFile(photo);
});
afterAll(() => rmSync(folder, { recursive: true }));

const geometry = (changes: Partial<EditGeometry> = {}): EditGeometry => ({
  ...defaultGeometry(),
  ...changes,
});
/**
 * In fractions of the frame, so that it holds for a turned photo as well.
 */
const crop = { x: 0.1, y: 0.2, width: 0.7, height: 0.7 };

/** The same part of the photo, graded as a file is. */
async function fromWhole(params: Partial<ProcessParams>, framing: EditGeometry, part: PixelRect) {
  // The reference takes the other road: the whole photo is decoded, framed and graded, and the
  // part is cut out last. Nothing here knows of tiles, so a seam or a missing margin in the tiles
  // shows up as a difference.
  const whole = await decodeFullResSource(photo);
  const framed = applyGeometry(whole.rgb, whole.width, whole.height, framing);
  // The frame has been turned and cropped already, so its placement starts from the default
  // geometry. The long edge must still be that of the whole photo, 1500 here, since a cropped
  // frame would give a shorter one and what is scaled by it would come out differently.
  const placement = {
    ...placementOf(framed, defaultGeometry()),
    sourceLongEdge: Math.max(whole.width, whole.height),
  };
  const { rgb } = await applyEdit(framed, params, { placement });
  return extractFloatRect(rgb, framed.width, framed.height, part);
}

/**
 * Arrays of unequal length start from Infinity, and a NaN stays NaN through Math.max, so both fail
 * an upper bound instead of passing unnoticed.
 */
const largestGap = (a: Float32Array, b: Float32Array) =>
  a.reduce((most, value, i) => Math.max(most, Math.abs(value - b[i])), a.length === b.length ? 0 : Infinity);

/**
 * Reaches from 380 to 640 across and from 410 to 640 down, so it crosses 512 both ways. With tiles
 * of 512 that makes two by two, the four tiles expected below.
 */
const view = { x: 380, y: 410, width: 260, height: 230 };

// The edits are of the kinds that tiles could get wrong: vignette and lens distortion depend on
// the place in the whole frame, while clarity, sharpening and denoising depend on pixels around,
// which may lie in the next tile.
test.each<[string, Partial<ProcessParams>, Partial<EditGeometry>]>([
  ['as it is', { exposure: 0.3, saturation: 0.2 }, {}],
  ['turned', { shadows: 0.8, clarity: 0.6, vignette: -0.5 }, { rotation: 90 }],
  ['straightened', { highlights: -0.8, sharpen: 0.7, denoise: 0.5 }, { straightenDeg: 4 }],
  ['rid of strong noise', { sharpen: 1, denoise: 1 }, {}],
  [
    'turned, straightened and cropped',
    { dehaze: 0.4, lensDistortion: 0.6 },
    { rotation: 270, straightenDeg: -7, crop },
  ],
])('a photo %s shows the pixels that its file will have, across tiles', async (_, params, framing) => {
  // Each case gets a cache of its own, so no tile of an earlier case can answer. 2 ** 26 bytes are
  // 64 MiB, and four tiles of 512 by 512 with three floats per pixel take 12 MiB.
  const answer = await gradeInspectViewportFromFile({
    sourcePath: photo,
    viewport: view,
    params,
    geometry: geometry(framing),
    tileSize: 512,
    cache: createInspectTileCache(2 ** 26),
  });
  // Throwing the reason names the refusal in the test report, and narrows the type for the lines
  // below.
  if (!answer.ok) throw new Error(answer.reason);
  // No preview size is given, so the viewport counts in pixels of the framed photo and comes back
  // unscaled as the origin.
  expect(answer).toMatchObject({ width: 260, height: 230, originX: 380, originY: 410, tileCount: 4 });
  // Both sides are floats that were never rounded to bytes, so the bound can be far below one byte
  // step, which is about 0.0039.
  expect(largestGap(answer.rgb, await fromWhole(params, geometry(framing), view))).toBeLessThan(1e-4);
});

/**
 * Measured on the upright photo. 560 less half the width of 300 is 410, which is also where the
 * crop at 0.41 of 1000 begins, so the face ends at the crop's left edge.
 */
const face = faceMesh({ width: 1000, height: 1500 }, { x: 560, y: 700, width: 300 });
/**
 * Later tests spread this layer and change its blur or its mask, so a change here moves what they
 * check too.
 */
const radial = {
  id: 'a',
  providerId: 'radial-gradient',
  manualMask: { kind: 'radial', cx: 0.6, cy: 0.5, inner: 0.1, outer: 0.4 },
  params: { exposure: 0.5, clarity: 0.5 },
};

// These edits depend on a face or on a layer's place, and are compared with the exporter itself
// instead of with the reference above.
test.each<[string, object, Partial<EditGeometry>]>([
  // Close beside the cheek, which the slider moves.
  [
    'a face at the edge of the crop',
    { slimFace: 0.6, lensDistortion: 0.3 },
    { crop: { x: 0.41, y: 0.3, width: 0.5, height: 0.5 } },
  ],
  ['a layer', { localAdjustments: [radial] }, { rotation: 90 }],
  ['a layer of streaks', { localAdjustments: [{ ...radial, radialBlurAmount: 0.8 }] }, {}],
])('%s looks as in the exported file', async (_, params, framing) => {
  // Both sides are told the same face, so a difference can not come from one of them finding
  // another.
  const known = { faceGeoms: [face] };
  const file = await renderFullResolution(photo, params, geometry(framing), known);
  // Starts at x = 0, so in the first case it lies right at the cropped edge, beside what was cut
  // off.
  const viewport = { x: 0, y: 150, width: 300, height: 400 };
  const answer = await gradeInspectViewportFromFile({
    sourcePath: photo,
    viewport,
    params,
    geometry: geometry(framing),
    tileSize: 256,
    cache: createInspectTileCache(2 ** 26),
    ...known,
  });
  if (!answer.ok) throw new Error(answer.reason);
  // The exported pixels are RGBA bytes. Indices 3, 7, 11 and so on are alpha and are dropped, and
  // the rest is brought to the range from 0 to 1 that the tiles use.
  const pixels = Float32Array.from(
    file.pixels.filter((__, i) => i % 4 !== 3),
    (byte) => byte / 255,
  );
  const part = extractFloatRect(pixels, file.width, file.height, viewport);
  // Rounding to bytes alone can move a value by half a step, so 0.6 of a step leaves a tenth for
  // the calculation.
  expect(largestGap(answer.rgb, part)).toBeLessThan(0.6 / 255);
});

/**
 * A pose of 33 points with three numbers each, all at first at 0.5, 0.55 with 0.9 as the third
 * number. The lines below move the eight joints that the heights name.
 */
const standing: BodyPoseGeom = {
  ...{ shoulderY: 0.45, hipY: 0.55, kneeY: 0.65, ankleY: 0.75 },
  keypoints: Float32Array.from({ length: 99 }, (_, i) => [0.5, 0.55, 0.9][i % 3]),
  ...{ maskData: new Float32Array(1), maskWidth: 1, maskHeight: 1 },
};
/**
 * Heights of the joints in pairs, the same as shoulderY, hipY, kneeY and ankleY above. Both must
 * change together.
 */
const joints = [0.45, 0.45, 0.55, 0.55, 0.65, 0.65, 0.75, 0.75];
for (const [i, joint] of [11, 12, 23, 24, 25, 26, 27, 28].entries())
  standing.keypoints.set([i % 2 === 0 ? 0.46 : 0.54, joints[i]], 3 * joint);

// Tiles may skip what lies too far away to matter. Small views at growing distances show whether
// that reach is long enough: if it were too short, some view on the way out would differ from the
// file.
test.each([
  [
    'a face',
    FACE_RESHAPE_DEFAULTS,
    { faceGeoms: [faceMesh({ width: 1000, height: 1500 }, { x: 500, y: 750, width: 120 })] },
  ],
  ['a body', BODY_SLIM_DEFAULTS, { bodyPose: standing }],
])('what is left out far from %s changes nothing there', async (_, section, known) => {
  // Sets each slider of the section to 1 together, so the reach is tested with all of them at
  // work.
  const sliders = Object.keys(section).map((key) => [key, 1]);
  const params = Object.fromEntries(sliders) as Partial<ProcessParams>;
  const file = await renderFullResolution(photo, params, geometry(), known);
  const pixels = Float32Array.from(
    file.pixels.filter((__, i) => i % 4 !== 3),
    (byte) => byte / 255,
  );
  // From the face to the edges of the photo, to the side as up and down.
  const places = Array.from({ length: 12 }, (__, i) => [500 + 40 * i, 750] as const);
  // Three lines of 12 places, all from 500, 750. The level one ends at 940, 750, the others at
  // 940, 1410 and 940, 90. With 16 pixels around, the views still lie inside the photo of 1000 by
  // 1500.
  const around = [
    ...places,
    ...places.map(([x]) => [500, 750 + 1.5 * (x - 500)]),
    ...places.map(([x]) => [500, 750 - 1.5 * (x - 500)]),
  ];
  for (const [x, y] of around) {
    // The first view starts at 484, 734, which are no multiples of 32, so it is put together from
    // several tiles.
    const viewport = { x: x - 16, y: y - 16, width: 32, height: 32 };
    const request = { sourcePath: photo, viewport, params, tileSize: 32, ...known };
    // A fresh cache for each place, so that no view is answered with tiles graded for the one
    // before.
    const answer = await gradeInspectViewportFromFile({ ...request, cache: createInspectTileCache(2 ** 20) });
    if (!answer.ok) throw new Error(answer.reason);
    const part = extractFloatRect(pixels, 1000, 1500, viewport);
    // The message tells at which distance the pixels first differ.
    expect(largestGap(answer.rgb, part), `at ${x}, ${y}`).toBeLessThan(0.6 / 255);
  }
});

// One cache serves the whole test, and the counts in it build on each other, so the order of the
// requests matters.
describe('the cache', () => {
  const cache = createInspectTileCache(2 ** 26);
  const kept: string[] = [];
  // Setting notes the id before it passes the tile on, so the length of kept is the number of
  // tiles graded and stored so far. Reading goes to the same cache unchanged.
  const request = {
    sourcePath: photo,
    viewport: { x: 10, y: 10, width: 40, height: 40 },
    params: { exposure: 0.2 },
    tileSize: 512,
    cache: { ...cache, set: (id: string, core: Float32Array) => (kept.push(id), cache.set(id, core)) },
  };
  // The view from 10 to 50 lies in the first tile of 512, so one is stored, and asking again
  // stores none. Neighbours add the tile to the right and the one below, which makes three.
  // Another exposure must not find any of these, so its one tile makes four.
  test('spares the second grade, and keeps what lies beside', async () => {
    const first = await gradeInspectViewportFromFile(request);
    expect(kept).toHaveLength(1);
    expect(await gradeInspectViewportFromFile(request)).toEqual(first);
    expect(kept).toHaveLength(1);
    await gradeInspectViewportFromFile({ ...request, prefetchNeighbors: true });
    expect(kept).toHaveLength(3);
    await gradeInspectViewportFromFile({ ...request, params: { exposure: 0.3 } });
    expect(kept).toHaveLength(4);
  });
});

// The photo is ten times as large as a preview of 100 by 150, so a view of 50 by 75 becomes 500 by
// 750. With a preview of 1000 by 1500 there is no more detail to show, and the request is refused.
test('a view is measured in the preview, and refused where that holds as much', async () => {
  const request = { sourcePath: photo, params: {}, viewport: { x: 0, y: 0, width: 50, height: 75 } };
  const answer = await gradeInspectViewportFromFile({ ...request, previewSize: { width: 100, height: 150 } });
  expect(answer).toMatchObject({ ok: true, width: 500, height: 750, originX: 0, originY: 0 });
  const large = { width: 1000, height: 1500 };
  expect(await gradeInspectViewportFromFile({ ...request, previewSize: large })).toEqual({
    ok: false,
    reason: 'source-fits-preview',
  });
});

// Each of these edits needs a face, a body or a mask, and the request tells of none. Planning
// refuses before any tile is graded, so a black frame of 4 by 4 is enough.
test.each<[object, string]>([
  [{ slimFace: 0.3 }, 'full-frame'],
  [{ bodySlim: 0.3 }, 'full-frame'],
  [{ clothingFineWrinkleStrength: 0.3 }, 'full-frame'],
  [{ skinRetouchStrength: 0.3 }, 'full-frame'],
  [{ bgReplaceColor: '#112233' }, 'full-frame'],
  [{ localAdjustments: [{ id: 'a', providerId: 'lips', params: { exposure: 0.2 } }] }, 'full-frame'],
])('without what it works with, %o stays with the preview', async (params, kind) => {
  const source = { rgb: new Float32Array(3 * 16), width: 4, height: 4 };
  const viewport = { x: 0, y: 0, width: 4, height: 4 };
  expect(await gradeInspectViewport({ source, viewport, params })).toEqual({
    ok: false,
    reason: 'full-frame',
    kind,
  });
});

// At x = 600 the view touches no tile of a frame 4 wide. That must be a refusal and not an answer
// with empty pixels.
test('a view beside the frame stays with the preview', async () => {
  const source = { rgb: new Float32Array(3 * 16), width: 4, height: 4 };
  const viewport = { x: 600, y: 0, width: 4, height: 4 };
  expect(await gradeInspectViewport({ source, viewport, params: {} })).toMatchObject({
    reason: 'full-frame',
  });
});

describe('with what the caller tells of the photo', () => {
  const size = { width: 640, height: 480 };
  // A ripple of at most 0.1 around one colour, so the channels stay between 0.45 and 0.92 and no
  // change is hidden by clipping at 0 or 1.
  const rgb = Float32Array.from({ length: 3 * size.width * size.height }, (_, i) => {
    const [x, y] = [Math.floor(i / 3) % size.width, Math.floor(i / 3 / size.width)];
    return [0.82, 0.63, 0.55][i % 3] + 0.1 * Math.sin(x / 3) * Math.cos(y / 4);
  });
  // Much coarser than the picture: a cell covers 40 by 40 pixels. Columns 0 to 7 are 1, which is
  // the left half up to x = 320.
  const onTheLeft = {
    data: Float32Array.from({ length: 16 * 12 }, (_, i) => Number(i % 16 < 8)),
    ...{ width: 16, height: 12 },
  };
  // A base for the cases, which replace the one mask they tell of and leave the others null.
  const masks = { personMask: null, skyMatte: null, skinAlpha: null };
  // Lies wholly in the left half, like the mask, so that the cases with a face can expect their
  // change on the same side.
  const faceGeoms = [faceMesh(size, { x: 160, y: 200, width: 150 })];
  const layer = createLocalAdjustmentLayer('radial-gradient', 'a');
  layer.params.exposure = 0.5;

  // On a picture in which no model finds anything.
  test.each<[string, Partial<ProcessParams>, object, ('left' | 'right')?]>([
    ['skin', { skinWhitenStrength: 0.8 }, { masks: { ...masks, skinAlpha: onTheLeft } }],
    ['skin on faces', { skinWhitenStrength: 0.8 }, { faceGeoms }],
    ['faces', { darkCircleStrength: 0.8 }, { faceGeoms, masks: { ...masks, skinAlpha: onTheLeft } }],
    ['garments', { clothingCoarseWrinkleStrength: 0.8 }, { clothingMask: onTheLeft }],
    [
      'sky',
      { skyReplacePreset: 'sunset', skyReplaceStrength: 1 },
      { masks: { ...masks, skyMatte: onTheLeft } },
    ],
    ['people', { bgReplaceColor: '#204060' }, { masks: { ...masks, personMask: onTheLeft } }, 'right'],
  ])('%s: %o shows there, and only there', async (_, params, told, side = 'left') => {
    // The view is the whole frame. At 640 wide it takes two tiles of 512, so the answer is put
    // together from both.
    const request = { source: { rgb, ...size }, viewport: { x: 0, y: 0, ...size }, tileSize: 512 };
    const graded = await gradeInspectViewport({ ...request, params, ...told });
    if (!graded.ok) throw new Error(graded.reason);
    /** Masks are soft where they end. */
    const changeOn = (x: number) => {
      // The parts compared are 0 to 280 and 360 to 640. The 80 pixels between them, around the
      // mask's edge at 320, are left out because the change fades there.
      const part = { x, y: 0, width: 280, height: size.height };
      const [before, after] = [rgb, graded.rgb].map((frame) =>
        extractFloatRect(frame, size.width, size.height, part),
      );
      return largestGap(before, after);
    };
    // A new background shows where the mask has no person, so that case expects its change on the
    // right.
    const [there, elsewhere] = side === 'left' ? [0, 360] : [360, 0];
    // The two bounds belong together: about five byte steps of change where the finding is, and
    // next to nothing elsewhere. A grade that ignored the finding would fail one of them.
    expect(changeOn(there)).toBeGreaterThan(0.02);
    expect(changeOn(elsewhere)).toBeLessThan(1e-5);
  });

  // The view runs from 480 to 540, across the border at 512, so two tiles would share it and the
  // second would hold a part of what the edit works with. A tile of 1024 holds the whole frame of
  // 640 by 480, and the same request is granted.
  test.each<[string, Partial<ProcessParams>, object]>([
    ['spatial-color', { slimFace: 0.45 }, { faceGeoms: [faceMesh(size, { x: 320, y: 200, width: 210 })] }],
    ['pixel', { localAdjustments: [layer] }, {}],
  ])('a %s view whose second tile would see a part of %j is refused', async (kind, params, told) => {
    const viewport = { x: 480, y: 180, width: 60, height: 64 };
    const request = { source: { rgb, ...size }, viewport, tileSize: 512, params, ...told };
    expect(await gradeInspectViewport(request)).toEqual({ ok: false, reason: 'full-frame', kind });
    expect(await gradeInspectViewport({ ...request, tileSize: 1024 })).toMatchObject({ ok: true, kind });
  });

  // Without the model files on this machine the next test is skipped and does not fail.
  const hasModels = isYunetBundled() && existsSync(hairMattingOnnxPath());
  const portrait = join(folder, 'portrait.jpg');

  // The same view is asked for twice: through the handler, which takes what the open session has
  // found, and straight from the file with those findings handed over. Both must give the same
  // pixels.
  test.skipIf(!hasModels)('a photo looks as it does while it is open, at the cost of one look', async () => {
    await drawPortrait().jpeg({ quality: 95 }).toFile(portrait);
    await preview.openPreview(portrait, 1600);
    preview.setFaceGeoms([faceMesh({ width: 1500, height: 1000 }, { x: 900, y: 420, width: 300 })]);
    const edit: object = {
      ...{ clarity: 0.6, skinWhitenStrength: 0.8, deoilStrength: 0.8, darkCircleStrength: 0.8 },
      ...{ clothingCoarseWrinkleStrength: 1, clothingScope: 'upper', bgReplaceColor: '#204060' },
      localAdjustments: [{ id: 'a', providerId: 'lips', params: { exposure: 0.5 } }],
    };
    const params = { ...preview.getDefaultParams(), ...edit };
    // Rendered with the very params of the request before the session is asked for its masks
    // below.
    await preview.renderPreview(params);
    const request = {
      sourcePath: portrait,
      params,
      geometry: geometry(),
      viewport: { x: 300, y: 50, width: 300, height: 440 },
      previewSize: { width: 750, height: 500 },
    };
    // Given in place of a measurement, so that the memory of the machine running the test does not
    // decide the answer.
    const health = { pressure: false, totalMemoryBytes: 32 * 2 ** 30 };
    const open = await handleGradeInspectViewportIpc(request, { health });
    const told = {
      ...request,
      masks: preview.inspectGlobalMasksForSource(portrait)!,
      faceGeoms: preview.inspectReshapeFacesForSource(portrait)!,
      clothingMask: preview.inspectClothingMaskForSource(portrait),
      cache: createInspectTileCache(2 ** 26),
    };
    const closed = await gradeInspectViewportFromFile(told);
    if (!open.ok || !closed.ok) throw new Error('refused');
    expect(largestGap(open.rgb, closed.rgb)).toBeLessThan(1e-4);

    // Forgets the decodes up to here. All tiles are now in the cache handed over, so the repeated
    // request must not need the whole photo again.
    decodeWhole.mockClear();
    expect(await gradeInspectViewportFromFile(told)).toEqual(closed);
    expect(decodeWhole).not.toHaveBeenCalled();
  });

  // Both are refused while planning: the first for its file type, the second because slimming a
  // body needs a pose that nobody told. The first path does not exist, so reading it would show as
  // an error instead of a reason.
  test('a file that tiles can not show is not decoded', async () => {
    decodeWhole.mockClear();
    const request = { viewport: view, params: { clarity: 0.5, bodySlim: 0.5 }, faceGeoms };
    const answers = ['/nowhere.arw', photo].map((sourcePath) =>
      gradeInspectViewportFromFile({ ...request, sourcePath }),
    );
    expect(await Promise.all(answers)).toMatchObject([
      { reason: 'raw-full-frame' },
      { reason: 'full-frame' },
    ]);
    expect(decodeWhole).not.toHaveBeenCalled();
  });
});

// The path leads nowhere, so a refusal with a reason proves that the file was not opened.
test('what would take too much memory is refused before the file is touched', async () => {
  const health = { pressure: false, totalMemoryBytes: 8 * 2 ** 30 };
  const request = {
    sourcePath: '/nowhere.jpg',
    params: {} as ProcessParams,
    geometry: geometry(),
    viewport: { x: 0, y: 0, width: 8000, height: 8000 },
    previewSize: { width: 8000, height: 8000 },
  };
  // An answer that is ok gives false here, which equals none of the expected reasons.
  const reason = async (changes: object, pressure = false) => {
    const answer = await handleGradeInspectViewportIpc(
      { ...request, ...changes },
      { health: { ...health, pressure } },
    );
    return !answer.ok && answer.reason;
  };
  // A view of 260 by 230 passes the limit on size, so that the other grounds for refusal can be
  // seen one by one.
  const small = { viewport: { ...view } };
  expect(await reason({})).toBe('working-set');
  expect(await reason(small, true)).toBe('memory-pressure');
  expect(await reason({ ...small, sourcePath: '/nowhere.ARW' })).toBe('raw-full-frame');
  // The counterpart to the refusals: with nothing against it the request does reach the file, and
  // the missing file rejects the promise instead of becoming a refusal.
  const answer = handleGradeInspectViewportIpc({ ...request, ...small }, { health });
  await expect(answer).rejects.toThrow('ENOENT');
});

describe('for the screen', () => {
  const previewSize = { width: 500, height: 750 };
  // Goes through the handler, where the given screenScale leads to finished bytes instead of
  // floats. They arrive packed, and bytes holds them unpacked and without alpha, to compare with
  // RGB.
  const paint = async (changes: object = {}) => {
    const piece = await handleGradeInspectViewportIpc({
      sourcePath: photo,
      params: { exposure: 0.2 } as ProcessParams,
      geometry: geometry(),
      viewport: { x: 100, y: 120, width: 100, height: 80 },
      previewSize,
      screenScale: 2,
      notFound: [],
      ...changes,
    });
    if (!piece.ok) throw new Error(piece.reason);
    const { packed, width, height } = piece;
    const rgba = unpackPixels(packed, width, height, new Uint8ClampedArray(4 * width * height));
    return { ...piece, bytes: rgba.filter((_, i) => i % 4 !== 3) };
  };

  // The photo is twice the preview, so the view asked for is 200, 240 with 200 by 160. The piece
  // reaches one preview pixel further on each side: it starts at 99, 119 in the preview, which is
  // 198, 238 in the photo, and measures 204 by 164. At a screen scale of 1 the same place needs
  // half of that, 102 by 82.
  test('a piece is finished, lies where it belongs, and has no more pixels than are seen', async () => {
    resetInspectTileCache(2 ** 26);
    const { width, height, previewViewport: place, bytes } = await paint();
    const part = { x: 2 * place.x, y: 2 * place.y, width, height };
    expect(part).toEqual({ x: 198, y: 238, width: 204, height: 164 });
    const floats = await fromWhole({ exposure: 0.2 }, geometry(), part);
    expect(floats.every((value, i) => Math.abs(255 * value - bytes[i]) < 0.6)).toBe(true);
    expect(await paint({ screenScale: 1 })).toMatchObject({ width: 102, height: 82, previewViewport: place });
  });

  // The view is centred on 300, 375 of a preview of 500 by 750, which is the layer's middle at 0.6
  // and 0.5. The check passed in refuses more than 90,000 pixels at once, so the answer is ok if
  // the margin for the streaks stays small there.
  test('streaks are short near their middle, and need little around them', async () => {
    resetInspectTileCache(2 ** 26);
    const params = { localAdjustments: [{ ...radial, radialBlurAmount: 1 }] } as object as ProcessParams;
    const viewport = { x: 280, y: 355, width: 40, height: 40 };
    const request = { sourcePath: photo, params, geometry: geometry(), viewport, previewSize };
    const answer = await paintView(
      { ...request, screenScale: 2, notFound: [] },
      { edit: { params, findings: {} } },
      ({ width, height }) => (width * height > 300 ** 2 ? { ok: false, reason: 'working-set' } : null),
    );
    expect(answer).toMatchObject({ ok: true });
  });

  test('a large view is made in bands without seams, if there is room for each', async () => {
    const params = {
      ...{ exposure: 0.2, shadows: 0.6, texture: 0.5, clarity: 0.5, sharpen: 0.7, denoise: 0.5 },
      ...{ vignette: -0.5, lensDistortion: 0.3 },
      localAdjustments: [{ ...radial, manualMask: { ...radial.manualMask, cy: 0.9, outer: 0.2 } }],
    } as object as ProcessParams;
    // Notes each size that paintView asks about and refuses those above the room. The cache is
    // emptied first, since otherwise tiles of an earlier run could fill in for work that is to be
    // done in bands.
    const paintWithin = async (room: number, screenScale = 2) => {
      resetInspectTileCache(2 ** 26);
      const needs: number[] = [];
      const refusalFor = ({ width, height }: Size) => {
        needs.push(width * height);
        return width * height > room ? ({ ok: false, reason: 'working-set' } as const) : null;
      };
      const viewport = { x: 0, y: 0, ...previewSize };
      const request = { sourcePath: photo, params, geometry: geometry(), viewport, previewSize };
      const view = { ...request, screenScale, notFound: [] };
      const answer = await paintView(view, { edit: { params, findings: {} } }, refusalFor);
      return { answer, most: Math.max(...needs) };
    };
    const pixelsOf = ({ answer }: Awaited<ReturnType<typeof paintWithin>>) => {
      if (!answer.ok) throw new Error(answer.reason);
      return unpackPixels(answer.packed, 1000, 1500, new Uint8ClampedArray(4 * 1000 * 1500));
    };
    // With endless room nothing is refused, and most is the largest size asked for. One pixel less
    // room then forbids just that size, which forces the work into bands.
    const inOne = await paintWithin(Infinity);
    const inBands = pixelsOf(await paintWithin(inOne.most - 1));
    // One byte step is allowed for rounding. A seam between bands would stand out above that.
    expect(pixelsOf(inOne).every((value, i) => Math.abs(value - inBands[i]) <= 1)).toBe(true);
    const refused = { ok: false, reason: 'working-set' };
    // At a screen scale of 1 the whole view has 500 by 750 pixels, no more than the preview
    // itself, so it is refused and not made in bands.
    expect((await paintWithin(inOne.most - 1, 1)).answer, 'the preview shows as much').toEqual(refused);
    // Enough for the first row of tiles, which is far from the layer, but not for the next.
    expect((await paintWithin(600_000)).answer).toEqual(refused);
  });

  // The piece is painted before and after the automatic colour without emptying the cache between,
  // so tiles stored without that colour must not answer for it. The second piece is then compared
  // with an export given the same colour.
  test('a photo with AI colour has it in its pieces as well', async () => {
    const { previewSessionId } = await preview.openPreview(photo, 500);
    const plain = await paint();
    expect(await preview.runAutoColor(previewSessionId)).toMatchObject({ ok: true });
    // Taken before the session is cleared, since the export below needs it.
    const { colour } = activeSession()!.autoColorBase!;
    const { width, height, bytes } = await paint();
    // The photo stays open for the tests after this one, so the colour must go before they paint
    // it again.
    preview.clearAutoColor();
    expect(bytes).not.toEqual(plain.bytes);
    const { pixels } = await renderFullResolution(photo, { exposure: 0.2 }, geometry(), {
      autoColorBase: colour,
    });
    const floats = Float32Array.from(pixels.filter((_, i) => i % 4 !== 3));
    const part = extractFloatRect(floats, 1000, 1500, { x: 198, y: 238, width, height });
    expect(part.every((value, i) => Math.abs(value - bytes[i]) <= 1)).toBe(true);
  });

  // Three paints with another exposure and another place share the first decode.
  test('neither an edit nor the next place costs a decode, and what is overtaken ends', async () => {
    resetInspectTileCache(2 ** 26);
    decode.mockClear();
    await paint();
    await paint({ params: { exposure: 0.4 } });
    await paint({ viewport: { x: 200, y: 180, width: 100, height: 80 } });
    expect(decode).toHaveBeenCalledOnce();
    // Both are started without waiting, so the second arrives while the first is at work. The
    // first must then reject and not deliver a piece that is out of date.
    const overtaken = paint({ params: { exposure: 0.5 } });
    const newest = paint({ params: { exposure: 0.6 } });
    await expect(overtaken).rejects.toThrow('STALE_RENDER_REQUEST');
    expect(await newest).toMatchObject({ ok: true });
  });
});
