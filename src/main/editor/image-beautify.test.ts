import { expect, test } from 'vitest';
import { IMAGE_BEAUTIFY_DEFAULTS, type SkyReplacePreset } from '#shared/process-params';
import {
  applyBackgroundCleanup,
  applyBackgroundReplace,
  applyImageBeautify,
  applySkyReplace,
  refineSkyMatteGuided,
  skyReplacementCoverage,
} from './image-beautify';

const WIDTH = 120;
const HEIGHT = 80;
type Colour = readonly number[];
type Plane = readonly [data: Float32Array, width: number, height: number];

const picture = (width: number, height: number, colourAt: (x: number, y: number) => Colour) =>
  Float32Array.from({ length: 3 * width * height }, (_, i) => {
    const pixel = Math.floor(i / 3);
    return colourAt(pixel % width, Math.floor(pixel / width))[i % 3];
  });
const grey = (value: number) => [value, value, value];
const frame = (colourAt: (x: number, y: number) => Colour) => picture(WIDTH, HEIGHT, colourAt);
const at = (rgb: Float32Array, x: number, y: number, width = WIDTH) => [
  ...rgb.subarray(3 * (y * width + x), 3 * (y * width + x) + 3),
];
/** A person fills the left half. */
const person: Plane = [Float32Array.from({ length: 60 * 40 }, (_, i) => (i % 60 < 30 ? 1 : 0)), 60, 40];
const nobody: Plane = [new Float32Array(0), 0, 0];
const everywhere: Plane = [new Float32Array(4).fill(1), 2, 2];

test('background clean-up smooths what lies behind a person, and not the person', () => {
  const speckled = frame((x, y) => grey(x < 60 ? 0.5 : (x + y) % 2 ? 0.9 : 0.5));
  expect(applyBackgroundCleanup(speckled, WIDTH, HEIGHT, ...person, 0, 0)).toBe(speckled);
  const given = speckled.slice();
  const clean = applyBackgroundCleanup(speckled, WIDTH, HEIGHT, ...person, 1, 0);
  expect(speckled).toEqual(given);
  for (const [x, y] of [
    [10, 10],
    [40, 60],
  ])
    expect(at(clean, x, y)).toEqual(grey(0.5));
  for (let x = 70; x <= 100; x += 10)
    for (let y = 20; y <= 50; y += 10) expect(Math.abs(at(clean, x, y)[0] - 0.7)).toBeLessThan(0.15);
});

test('even light lifts a dark corner and leaves no rim round a dark person', () => {
  const even = (colourAt: (x: number, y: number) => Colour) =>
    applyBackgroundCleanup(frame(colourAt), WIDTH, HEIGHT, ...person, 0, 1);
  const flat = even((x) => grey(x < 60 ? 0.05 : 0.9));
  expect(at(flat, 62, 40)[0]).toBeCloseTo(0.9, 1);
  expect(Math.abs(at(flat, 62, 40)[0] - at(flat, 110, 40)[0])).toBeLessThan(0.05);
  expect(at(flat, 10, 40)[0]).toBeCloseTo(0.05, 5);
  const corner = even((x, y) => grey(x >= 105 && y < 15 ? 0.1 : 0.5));
  expect(at(corner, 112, 8)[0]).toBeGreaterThan(0.25);
  expect(at(corner, 10, 10)[0]).toBeCloseTo(0.5, 5);
});

test('a new background covers the old one in each way of blending', () => {
  const replace = (value: number, ...look: [string, number, 'normal' | 'multiply', number]) =>
    applyBackgroundReplace(
      frame(() => grey(value)),
      WIDTH,
      HEIGHT,
      ...person,
      ...look,
    );
  const red = replace(0.5, '#ff0000', 1, 'normal', 0);
  expect(at(red, 110, 40)).toEqual([1, 0, 0]);
  expect(at(red, 10, 40)).toEqual(grey(0.5));
  expect(at(replace(0.8, '#808080', 1, 'multiply', 0), 110, 40)[0]).toBeCloseTo(0.4, 1);
  for (const [color, opacity] of [
    ['#ff0000', 0],
    ['red', 1],
  ] as const) {
    const given = frame(() => grey(0.5));
    expect(applyBackgroundReplace(given, WIDTH, HEIGHT, ...person, color, opacity, 'normal', 0)).toBe(given);
  }
});

test('of a bright room, neither its dark lines nor its light stay at a person’s soft edge', () => {
  const share = (x: number) => Math.min(1, Math.max(0, (63 - x) / 6));
  const mask = Float32Array.from({ length: WIDTH * HEIGHT }, (_, i) => share(i % WIDTH));
  const before = (colour: string, colourAt: (x: number, y: number) => Colour) =>
    applyBackgroundReplace(frame(colourAt), WIDTH, HEIGHT, mask, WIDTH, HEIGHT, colour, 1, 'normal', 0);
  const dark = (x: number, y: number) => grey(y === 60 ? 0.1 : 0.9 - 0.8 * share(x));
  expect(at(before('#ffffff', dark), 60, 60)[0]).toBeGreaterThan(0.5);
  expect(at(before('#000000', dark), 60, 20)[0]).toBeLessThan(0.15);
  const overexposed = (x: number) => grey(x < 57 ? 0.6 : 1);
  expect(at(before('#ffffff', overexposed), 60, 20)[0], 'no dark rim').toBeGreaterThan(0.94);
});

test('a new sky hides the old one where there is sky, and only there', () => {
  expect([0.25, 0.5, 0.8, 0.85, 1].map(skyReplacementCoverage)).toEqual([0.25, 0.5, 1, 1, 1]);
  expect(skyReplacementCoverage(0.7)).toBeGreaterThan(0.8);
  const sunset = (colour: Colour) =>
    applySkyReplace(
      frame(() => colour),
      WIDTH,
      HEIGHT,
      ...person,
      'sunset',
      0.85,
      ...everywhere,
    );
  expect(at(sunset([0.1, 0.15, 0.2]), 80, 10)).toEqual(at(sunset(grey(0.95)), 80, 10));

  const given = frame(() => grey(0.5));
  expect(applySkyReplace(given, WIDTH, HEIGHT, ...person, 'blue', 0, ...everywhere)).toBe(given);
  expect(applySkyReplace(given, WIDTH, HEIGHT, ...person, 'blue', 1)).toBe(given);
  const later = 'of a later version' as SkyReplacePreset;
  expect(applySkyReplace(given, WIDTH, HEIGHT, ...person, later, 1, ...everywhere)).toBe(given);
  const corner = Float32Array.from({ length: WIDTH * HEIGHT }, (_, i) =>
    i % WIDTH >= 60 && i / WIDTH < 40 ? 1 : 0,
  );
  const blue = applySkyReplace(given, WIDTH, HEIGHT, ...person, 'blue', 1, corner, WIDTH, HEIGHT);
  expect(at(blue, 100, 10).reduce((sum, value) => sum + Math.abs(value - 0.5), 0)).toBeGreaterThan(0.1);
  expect([at(blue, 10, 10), at(blue, 100, 70)]).toEqual([grey(0.5), grey(0.5)]);
});

test('dark hair before a white sky has no pale rim before a dark one', () => {
  const [width, height] = [1536, 40];
  const hair = picture(width, height, (x) => grey(x < 796 ? 0.1 : x < 800 ? 0.1 + 0.17 * (x - 795) : 0.95));
  // Its matte is sharp, and begins where the last hair ends.
  const matte = Float32Array.from({ length: width * height }, (_, i) => Number(i % width >= 800));
  const night = applySkyReplace(hair, width, height, ...nobody, 'night', 1, matte, width, height);
  expect(at(night, 700, 20, width), 'further in, all stays').toEqual(at(hair, 700, 20, width));
  for (let x = 780; x < 820; x++) expect(at(night, x, 20, width)[0]).toBeLessThan(0.25);
});

test('one after the other: clean-up, new background, new sky', () => {
  const given = frame((x, y) => ((x + y) % 2 ? [0.2, 0.4, 0.8] : [0.25, 0.45, 0.85]));
  const [personMask, maskWidth, maskHeight] = person;
  const apply = (options: object, mask = { personMask, maskWidth, maskHeight }) =>
    applyImageBeautify(given, WIDTH, HEIGHT, { ...IMAGE_BEAUTIFY_DEFAULTS, ...mask, ...options });
  const none = { personMask: nobody[0], maskWidth: 0, maskHeight: 0 };
  expect(applyImageBeautify(given, WIDTH, HEIGHT, null)).toBe(given);
  expect(apply({})).toBe(given);
  expect(apply({ bgReplaceColor: '#00ff00' }, none)).toBe(given);
  const [skyMatte, skyMatteWidth, skyMatteHeight] = everywhere;
  const sky = { skyReplacePreset: 'golden', skyReplaceStrength: 1, skyMatte, skyMatteWidth, skyMatteHeight };
  const [red, , blue] = at(apply(sky, none), 10, 5);
  expect([red > 0.35, blue < 0.75]).toEqual([true, true]);
  const green = apply({ bgCleanupStrength: 1, bgReplaceColor: '#00ff00', bgReplaceOpacity: 1 });
  expect(at(green, 110, 40)[1]).toBeCloseTo(1, 1);
});

const refine = (
  width: number,
  height: number,
  colourAt: (x: number, y: number) => Colour,
  matteAt: (x: number, y: number) => number,
) => {
  const matte = Float32Array.from({ length: width * height }, (_, i) =>
    matteAt(i % width, Math.floor(i / width)),
  );
  const refined = refineSkyMatteGuided(picture(width, height, colourAt), width, height, matte, width, height);
  return (x: number, y: number) => refined[y * width + x];
};

test.each([
  [12, 12, 1, 0, grey(0.6)],
  [24, 48, 5, 0, [0.45, 0.7, 0.95]],
  [32, 100, 8, 0, [0.42, 0.68, 0.95]],
  [20, 40, 4, 0.35, [0.5, 0.75, 0.98]],
])('the sky of %i x %i pixels reaches its upper edge', (width, height, rows, value, colour) => {
  const alpha = refine(
    width,
    height,
    () => colour,
    (_, y) => (y < rows ? value : 1),
  );
  for (let y = 0; y < rows; y++)
    for (let x = 0; x < width; x++) expect(alpha(x, y)).toBeGreaterThanOrEqual(rows === 1 ? 1 : 0.85);
});

test.each([
  [16, 20, 10, (x: number, y: number) => x === 8 && y === 4, [8, 4], [8, 15]],
  [24, 28, 14, (x: number, y: number) => x >= 10 && x <= 12 && y >= 5 && y <= 7, [11, 6], [12, 20]],
] as const)('holes in the sky close, the ground stays', (width, height, horizon, isHole, hole, ground) => {
  const alpha = refine(
    width,
    height,
    (_, y) => (y < horizon ? [0.5, 0.72, 0.95] : [0.12, 0.14, 0.1]),
    (x, y) => (y < horizon && !isHole(x, y) ? 1 : 0),
  );
  expect(alpha(hole[0], hole[1])).toBeGreaterThanOrEqual(0.85);
  expect(alpha(ground[0], ground[1])).toBe(0);
});

test('in doubt, the sky ends where the picture does', () => {
  const ramp = [0, 0, 0, 0, 0, 0, 0.15, 0.35, 0.65, 0.85, 1, 1, 1, 1, 1, 1];
  const alpha = refine(
    16,
    8,
    (x) => grey(x < 8 ? 0.15 : 0.85),
    (x) => ramp[x],
  );
  expect([alpha(2, 4), alpha(13, 4)]).toEqual([0, 1]);
  const moves = [6, 7, 8, 9].map((x) => Math.abs(alpha(x, 4) - ramp[x]));
  expect(Math.max(...moves)).toBeLessThanOrEqual(0.18 + 1e-6);
  expect(Math.max(...moves)).toBeGreaterThan(0.001);
});
