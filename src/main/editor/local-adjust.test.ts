import { expect, test } from 'vitest';
import { defaultProcessParams, framePicture, processColorGradeBundle } from '#pellux-native';
import { displayedFrame, pictureToFrame, UNIT } from '#shared/displayed-frame';
import { defaultGeometry } from '#shared/editor-types';
import type { FaceGeom } from '#shared/face-geom';
import {
  createLocalAdjustmentLayer,
  type LocalAdjustmentLayer,
  type LocalGradeParams,
  type LocalMaskProviderId,
  type ManualMask,
} from '#shared/local-adjustment';
import type { LocalMaskSources } from '#shared/local-mask-types';
import { drawMask, type DrawnMask } from '#shared/drawn-mask';
import { placementOf } from './geometry';
import { applyLocalAdjustments, blendLocalLayerLinear, buildLocalGradeParams } from './local-adjust';
import { invertMask, maskCoverage, resampleMask, resolveProviderMask } from './local-mask';
import { buildFaceSkinMask, buildLipsMask } from './local-face-masks';
import { EYES } from './reshape/operator-roles';
import { maskNeedsFromLayers } from './mask-context-builder';
import * as masks from './manual-masks';

const WIDTH = 300;
const HEIGHT = 200;
const picture = Float32Array.from({ length: 3 * WIDTH * HEIGHT }, (_, i) => {
  const [x, y] = [Math.floor(i / 3) % WIDTH, Math.floor(i / 3 / WIDTH)];
  return 0.45 + 0.3 * Math.sin(x / 17 + (i % 3)) * Math.cos(y / 11);
});
const NO_SOURCES: LocalMaskSources = { personMask: null, skyMatte: null, skinAlpha: null };

function layer(
  providerId: LocalMaskProviderId,
  params: Partial<LocalGradeParams>,
  more: Partial<LocalAdjustmentLayer> = {},
): LocalAdjustmentLayer {
  const fresh = createLocalAdjustmentLayer(providerId, providerId);
  return { ...fresh, params: { ...fresh.params, ...params }, ...more };
}
const adjust = (layers: LocalAdjustmentLayer[], sources = NO_SOURCES) =>
  applyLocalAdjustments(picture, WIDTH, HEIGHT, { layers, masks: sources });

/** How much of a strong change shows at each pixel, as a mask of bytes. */
async function maskInEngine(manualMask: ManualMask, providerId: LocalMaskProviderId) {
  const black = new Float32Array(3 * WIDTH * HEIGHT).fill(0.5);
  const layers = [layer(providerId, { exposure: 1 }, { manualMask })];
  const [light, full] = [
    await applyLocalAdjustments(black, WIDTH, HEIGHT, { layers, masks: NO_SOURCES }),
    (await processColorGradeBundle(black, WIDTH, HEIGHT, { exposure: 1 }))[0],
  ];
  const linear = (value: number) => ((value + 0.055) / 1.055) ** 2.4;
  const [from, to] = [linear(0.5), linear(full)];
  return Float32Array.from({ length: WIDTH * HEIGHT }, (_, i) => (linear(light[3 * i]) - from) / (to - from));
}

function farthest(a: Float32Array, b: Float32Array) {
  expect(a).toHaveLength(b.length);
  return a.reduce((most, value, i) => Math.max(most, Math.abs(value - b[i])), 0);
}

const wave = Array.from({ length: 40 }, (_, i) => ({ x: i / 39, y: 0.5 + 0.3 * Math.sin(i / 4) }));
test.each<[LocalMaskProviderId, DrawnMask]>([
  [
    'brush',
    {
      kind: 'brush',
      radius: 0.05,
      strokes: [
        { erase: false, radius: 0.2, points: [{ x: 0.5, y: 0.5 }] },
        { erase: false, points: wave },
        {
          erase: true,
          radius: 0.1,
          points: [
            { x: 0.2, y: 0.1 },
            { x: 0.6, y: 0.9 },
          ],
        },
      ],
    },
  ],
  ['linear-gradient', { kind: 'linear', x0: 0.2, y0: 0.9, x1: 0.6, y1: 0.3 }],
  ['linear-gradient', { kind: 'linear', x0: 0.2, y0: 0.9, x1: 0.2, y1: 0.9 }],
  ['radial-gradient', { kind: 'radial', cx: 0.3, cy: 0.4, inner: 0.1, outer: 0.6 }],
  ['radial-gradient', { kind: 'radial', cx: 0.3, cy: 0.4, inner: 0.5, outer: 0.2 }],
])('the engine draws a %s as the page does: %j', async (providerId, mask) => {
  const pixels = new Uint8Array(WIDTH * HEIGHT);
  drawMask({ width: WIDTH, height: HEIGHT, pixels }, mask);
  const drawn = await maskInEngine(mask, providerId);
  const expected = Float32Array.from(pixels, (value) => value / 255);
  expect(farthest(drawn, expected)).toBeLessThan(0.06);
});

test('a layer shows as far as its mask and its opacity say, in linear light', async () => {
  const personMask = { data: Float32Array.of(1, 1, 0, 0), width: 2, height: 2 };
  const sources = { ...NO_SOURCES, personMask };
  const whole = await processColorGradeBundle(picture, WIDTH, HEIGHT, { saturation: -1 });
  const person = await adjust([layer('subject', { saturation: -1 })], sources);
  const [top, bottom] = [3 * WIDTH * 20, 3 * WIDTH * 180];
  expect(farthest(person.slice(0, top), whole.slice(0, top))).toBeLessThan(1e-5);
  expect(person.slice(bottom)).toEqual(picture.slice(bottom));
  const around = await adjust([layer('background', { saturation: -1 })], sources);
  expect(around.slice(0, top)).toEqual(picture.slice(0, top));
  const half = await adjust([layer('subject', { exposure: 1 }, { opacity: 0.5 })], sources);
  const brighter = await processColorGradeBundle(picture, WIDTH, HEIGHT, { exposure: 1 });
  const linear = (value: number) => ((value + 0.055) / 1.055) ** 2.4;
  expect(linear(half[0])).toBeCloseTo((linear(picture[0]) + linear(brighter[0])) / 2, 4);
});

test.each([
  // Mask, opacity, and what becomes of black under white.
  [1, 1, 1],
  [1, 0, 0],
  [0, 1, 0],
  [0.5, 1, 0.735357],
  [0.5, 0.5, 0.537099],
])('a mask of %f at an opacity of %f mixes light, at once', (mask, opacity, mixed) => {
  const [black, white] = [new Float32Array(9), new Float32Array(9).fill(1)];
  const blended = blendLocalLayerLinear(black, white, Float32Array.of(0, mask, 0), opacity, 3);
  const expected = [0, 0, 0, mixed, mixed, mixed, 0, 0, 0];
  blended.forEach((value, i) => expect(value).toBeCloseTo(expected[i], 5));
});

test('ranges mean the frame as it came, whatever the layers before have made of it', async () => {
  const bright: ManualMask = { kind: 'luminance-range', center: 0.9, range: 0.4, softness: 0 };
  const range = layer('luminance-range', { exposure: 1 }, { manualMask: bright });
  const everywhere: ManualMask = { kind: 'radial', cx: 0.5, cy: 0.5, inner: 3, outer: 4 };
  const darker = await adjust([layer('radial-gradient', { exposure: -1 }, { manualMask: everywhere })]);
  const both = await adjust([layer('radial-gradient', { exposure: -1 }, { manualMask: everywhere }), range]);
  const changed = both.map((value, i) => Number(Math.abs(value - darker[i]) > 0.01));
  const lumas = Array.from({ length: WIDTH * HEIGHT }, (_, i) => {
    const [x, y] = [(i % WIDTH) + 0.5, Math.floor(i / WIDTH) + 0.5];
    return masks.sampleImageAtNorm(picture, WIDTH, HEIGHT, x / WIDTH, y / HEIGHT).luma;
  });
  const wrong = lumas.filter((luma, i) => Math.abs(luma - 0.5) > 1e-3 && luma > 0.5 !== changed[3 * i] > 0);
  expect(wrong).toEqual([]);
});

test('a turned, straightened and cropped frame has its masks where the photo has them', async () => {
  const geometry = {
    ...defaultGeometry(),
    rotation: 90,
    straightenDeg: 7,
    crop: { x: 0.3, y: 0.2, width: 0.5, height: 0.6 },
  } as const;
  const layers = [
    layer(
      'brush',
      { exposure: 1 },
      { manualMask: { kind: 'brush', radius: 0.1, strokes: [{ erase: false, points: wave }] } },
    ),
    layer(
      'radial-gradient',
      { exposure: -1 },
      { manualMask: { kind: 'radial', cx: 0.6, cy: 0.5, inner: 0, outer: 0.3 } },
    ),
    layer('linear-gradient', { temperature: 1 }),
    layer('sky', { exposure: -0.5 }),
  ];
  const skyMatte = { data: Float32Array.of(1, 0.2, 0.4, 0), width: 2, height: 2 };
  const size = { width: WIDTH, height: HEIGHT };
  const placement = placementOf(size, geometry);
  const { frameWidth: width, frameHeight: height } = placement;
  const whole = await adjust(layers, { ...NO_SOURCES, skyMatte });
  const expected = await framePicture(whole, WIDTH, HEIGHT, placement);
  const framed = await framePicture(picture, WIDTH, HEIGHT, placement);
  const adjusted = await applyLocalAdjustments(framed, width, height, {
    layers,
    masks: { ...NO_SOURCES, skyMatte },
    photoToBuffer: pictureToFrame(displayedFrame(size, geometry), UNIT),
  });
  expect(farthest(adjusted, expected)).toBeLessThan(0.02);
});

test('a local grade does nothing of the global edit twice', () => {
  const identity = {
    ...defaultProcessParams(),
    styleLutPath: 'a.cube',
    styleLutIntensity: 0.5,
    skinWhitenStrength: 0.8,
  };
  const { params } = layer('sky', { exposure: 0.25, saturation: 0.1 });
  expect(buildLocalGradeParams(identity, params)).toMatchObject({
    exposure: 0.25,
    saturation: 0.1,
    texture: 0,
    styleLutPath: null,
    styleLutIntensity: 0,
    skinWhitenStrength: 0,
    localAdjustments: [],
  });
});

test('masks are stretched, turned inside out and weighed', () => {
  const stretched = resampleMask(Float32Array.of(1, 0, 1, 0), 2, 2, 4, 4);
  expect(stretched).toHaveLength(16);
  expect(maskCoverage(stretched)).toBeGreaterThan(0.2);
  expect(maskCoverage(invertMask(stretched))).toBeCloseTo(1 - maskCoverage(stretched), 5);
});

/** Ovals, eyes and lips as rings round the face's middle. */
function face({ lids = 0.05, teeth = 0 } = {}): FaceGeom {
  const landmarks = new Float32Array(2 * 478).fill(0.5);
  const ring = (indices: number[], radius: number, y: number) =>
    indices.forEach((index, i) => {
      const angle = (2 * Math.PI * i) / indices.length;
      landmarks.set([0.5 + radius * Math.cos(angle), y + radius * Math.sin(angle)], 2 * index);
    });
  ring(
    [10, 338, 297, 332, 284, 251, 389, 356, 454, 323, 361, 288, 397, 365, 379, 378, 400, 377, 152],
    0.3,
    0.5,
  );
  ring([148, 176, 149, 150, 136, 172, 58, 132, 93, 234, 127, 162, 21, 54, 103, 67, 109], 0.3, 0.5);
  const oval = [
    10, 338, 297, 332, 284, 251, 389, 356, 454, 323, 361, 288, 397, 365, 379, 378, 400, 377, 152, 148, 176,
    149, 150, 136, 172, 58, 132, 93, 234, 127, 162, 21, 54, 103, 67, 109,
  ];
  ring(oval, 0.35, 0.5);
  ring(
    [61, 146, 91, 181, 84, 17, 314, 405, 321, 375, 291, 409, 270, 269, 267, 0, 37, 39, 40, 185],
    0.1,
    0.65,
  );
  ring(
    [78, 191, 80, 81, 82, 13, 312, 311, 310, 415, 308, 324, 318, 402, 317, 14, 87, 178, 88, 95],
    teeth,
    0.65,
  );
  for (const eye of EYES) ring([...eye.lids], lids, 0.5);
  ring([469, 470, 471, 472], 0.03, 0.5);
  ring([474, 475, 476, 477], 0.03, 0.5);
  return { centerX: 0.5, chinY: 0.85, width: 0.7, landmarks };
}

test('what is not there has no mask, and lips are no skin', () => {
  const sources = { ...NO_SOURCES, personMask: { data: Float32Array.of(1, 1, 0, 0), width: 2, height: 2 } };
  const all = ['subject', 'background', 'sky', 'all-skin', 'face-skin', 'lips', 'iris'] as const;
  expect(all.map((id) => resolveProviderMask(id, NO_SOURCES, 8, 8))).toEqual(all.map(() => null));
  expect(resolveProviderMask('subject', sources, 2, 2)![0]).toBe(1);
  expect(resolveProviderMask('background', sources, 2, 2)![0]).toBe(0);

  const skin = { data: new Float32Array(4).fill(1), width: 2, height: 2 };
  const lips = buildLipsMask([face()], 64, 64)!;
  const bare = buildFaceSkinMask([face()], 64, 64, skin)!;
  const onLips = bare.filter((_, i) => lips[i] > 0.5);
  expect(onLips.length).toBeGreaterThan(50);
  expect(maskCoverage(onLips)).toBeLessThan(0.25);
  expect(bare[64 * 28 + 32]).toBe(1);
  // This face lies on its side. The forehead goes on beyond the landmarks, the chin doesn't.
  expect([bare[64 * 32 + 57], bare[64 * 32 + 7]].map(Math.round)).toEqual([1, 0]);
  // So do the temples, and not the ears below them.
  expect([bare[64 * 54 + 47], bare[64 * 56 + 33]].map(Math.round)).toEqual([1, 0]);
  expect(resolveProviderMask('iris', { ...NO_SOURCES, faceGeoms: [face()] }, 64, 64)![64 * 32 + 32]).toBe(1);
  expect(maskNeedsFromLayers([layer('face-skin', {})])).toEqual({
    needPerson: true,
    needSky: false,
    needSkin: true,
    needFaceParts: true,
  });
});

test('lips end at the teeth, irises at the lids, and no edge of them is hard', () => {
  const size = 400;
  const sources = {
    ...NO_SOURCES,
    skinAlpha: { data: new Float32Array(4).fill(1), width: 2, height: 2 },
    faceGeoms: [face({ lids: 0.015, teeth: 0.05 })],
  };
  /** To the right of where they have their middle. */
  const along = (id: LocalMaskProviderId, y: number, ...places: number[]) => {
    const mask = resolveProviderMask(id, sources, size, size)!;
    return places.map((x) => Math.round(10 * mask[size * y * size + Math.round((0.5 + x) * size)]) / 10);
  };
  expect(along('lips', 0.65, 0, 0.04, 0.075, 0.11)).toEqual([0, 0, 1, 0]);
  expect(along('face-skin', 0.65, 0, 0.075, 0.11)).toEqual([0, 0, 1]);
  expect(along('iris', 0.5, 0, 0.022)).toEqual([1, 0]);
  const edge = along('lips', 0.65, ...Array.from({ length: 12 }, (_, step) => 0.085 + step / size));
  expect(edge.filter((value) => value > 0 && value < 1).length).toBeGreaterThan(3);
});

test('the skin of a face fades into that of ears and neck, and is whole up to all else', () => {
  const size = 400;
  /** At the chin, which is on the left: this face lies on its side. */
  const atChin = (skinEnd: number) => {
    const data = Float32Array.from({ length: size }, (_, x) => (x < skinEnd * size ? 0 : 1));
    const sources = { ...NO_SOURCES, skinAlpha: { data, width: size, height: 1 }, faceGeoms: [face()] };
    const mask = resolveProviderMask('face-skin', sources, size, size)!;
    return [0.1, 0.15, 0.16, 0.2].map((x) => Math.round(5 * mask[size * (size / 2) + x * size]) / 5);
  };
  expect(atChin(0)).toEqual([0, 0.4, 0.6, 1]);
  expect(atChin(0.15)).toEqual([0, 1, 1, 1]);
});

/** Of full brightness. */
const reds = (...saturations: number[]) => saturations.flatMap((share) => [1, 1 - share, 1 - share]);
const hues = (...degrees: number[]) => degrees.flatMap((angle) => [1, angle / 60, 0]);

test.each([
  ['a hue has soft ends, also beyond 0', { hue: 350 }, hues(0, 12, 24, 35), [10, 9, 1, 0]],
  ['so has a saturation', { satMin: 0.5 }, reds(0.35, 0.44, 0.5, 0.56, 0.65), [0, 2, 5, 8, 10]],
  [
    'between near bounds, the middle is full',
    { satMin: 0.48, satMax: 0.52 },
    reds(0.45, 0.5, 0.55),
    [0, 10, 0],
  ],
  ['pale reds come without greys', { satMin: 0.03 }, reds(0, 0.1), [0, 10]],
])('colour ranges: %s', (_, bounds, colours, tenths) => {
  const all = {
    kind: 'color-range',
    hue: 0,
    hueRange: 28,
    satMin: 0,
    satMax: 1,
    valMin: 0,
    valMax: 1,
  } as const;
  const size = [colours.length / 3, 1] as const;
  const shares = masks.buildColorRangeMask(
    { ...all, ...bounds },
    Float32Array.from(colours),
    ...size,
    ...size,
  );
  expect(Array.from(shares, (share) => Math.round(10 * share))).toEqual(tenths);
});

test('masks drawn by hand select what they should', () => {
  const dot = { erase: false, points: [{ x: 0.5, y: 0.5 }] };
  const brush = (...strokes: (typeof dot)[]) =>
    masks.buildBrushMask({ kind: 'brush', radius: 0.2, strokes }, 32, 32)[32 * 16 + 16];
  expect([brush(), brush({ ...dot, erase: true })]).toEqual([0, 0]);
  expect(brush(dot)).toBeGreaterThan(0.5);
  expect(brush(dot, { ...dot, erase: true })).toBeLessThan(0.2);

  const red = Float32Array.from({ length: 48 }, (_, i) => (i === 0 ? 1 : 0.02));
  const colour = {
    kind: 'color-range',
    hue: 0,
    hueRange: 40,
    satMin: 0.2,
    satMax: 1,
    valMin: 0.2,
    valMax: 1,
  } as const;
  const reds = masks.buildColorRangeMask(colour, red, 4, 4, 4, 4);
  expect(reds[0]).toBeGreaterThan(0.5);
  expect(
    masks.buildColorRangeMask({ ...colour, hue: 350, hueRange: 20 }, red, 4, 4, 4, 4)[0],
  ).toBeGreaterThan(0.5);
  expect(reds[15]).toBeLessThan(0.2);
  const dark = { kind: 'luminance-range', center: 0.05, range: 0.1, softness: 0.2 } as const;
  expect(masks.buildLuminanceRangeMask(dark, red, 4, 4, 4, 4)[15]).toBeGreaterThan(0.3);
  expect(masks.sampleImageAtNorm(red, 4, 4, 0.1, 0.1)).toMatchObject({ hue: 0, val: 1 });
});
