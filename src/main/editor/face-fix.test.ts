/*
 * Tests the tools for faces on made-up frames: the mask that keeps them off the features,
 * whitening and rosiness of skin, and the removal of shine and dark circles. Faces are meshes with
 * few points in place, or full ones from `faceMesh`, and the skin masks are 1 throughout, so what
 * is spared is spared for the face's geometry or the colours. Positions are fractions of the
 * frame, and the checks turn them into pixels.
 */
import { describe, expect, test } from 'vitest';
import { toneSkin } from '#pellux-native';
import type { FaceGeom } from '#shared/face-geom';
import { linearFromSrgb, srgbFromLinear } from '#shared/srgb';
import { faceMesh } from '../../../tests/support/face-mesh';
import { applyEdit } from './stages/apply-edit';
import { applyFaceFix, buildFacialFeatureMask } from './face-fix';
import { withoutFeatures } from './findings/bare-skin';

type Place = [x: number, y: number];

/** A mesh of which only the points given are at a place of their own. */
function faceWith(points: Record<number, Place>, rest: Place = [0.5, 0.5], count = 478): FaceGeom {
  // Coordinates lie flat as x, y, x, y: element 141 is the y of point 70.
  const landmarks = Float32Array.from({ length: 2 * count }, (_, i) => (points[i >> 1] ?? rest)[i % 2]);
  return { centerX: 0.5, chinY: 0.8, width: 0.4, landmarks };
}

const BROWS = [
  [70, 63, 105, 66, 107, 55, 65, 52, 53, 46],
  [300, 293, 334, 296, 336, 285, 295, 282, 283, 276],
];
/**
 * Lays each run of five points evenly between `from` and `to` on one level: from 0.38 to 0.47 they
 * stand at 0.38, 0.4025, 0.425, 0.4475 and 0.47.
 */
const brow = (indices: number[], from: number, to: number) =>
  Object.fromEntries(
    indices.map((index, at) => [index, [from + ((to - from) * (at % 5)) / 4, 0.34] as Place]),
  );
const FACE = faceWith({
  ...{ 33: [0.38, 0.4], 133: [0.47, 0.4], 159: [0.425, 0.38], 145: [0.425, 0.42] },
  ...{ 263: [0.62, 0.4], 362: [0.53, 0.4], 386: [0.575, 0.38], 374: [0.575, 0.42] },
  ...{ 61: [0.42, 0.65], 291: [0.58, 0.65], 98: [0.46, 0.55], 327: [0.54, 0.55] },
  ...brow(BROWS[0], 0.38, 0.47),
  ...brow(BROWS[1], 0.62, 0.53),
});

test('skin tools fade out towards eyes, brows and lips, and work fully away from them', () => {
  const mask = buildFacialFeatureMask([FACE], 64, 64);
  const at = (x: number, y: number) => mask[y * 64 + x];
  // Pixel 37, 26 of 64 is about 0.58, 0.41, inside an eye. The next two lie on the lips and on a
  // brow.
  expect(at(37, 26)).toBeLessThan(0.2);
  expect(at(32, 42)).toBeLessThan(0.2);
  expect(at(37, 22)).toBeLessThan(0.5);
  const away = [at(38, 26), at(40, 26), at(43, 26)];
  expect(away[0]).toBeGreaterThan(0);
  expect(away).toEqual([...away].sort((a, b) => a - b));
  // Sorting alone would accept equal values; three different ones prove a real slope.
  expect(new Set(away).size).toBe(3);
  expect([at(50, 26), at(3, 61)]).toEqual([1, 1]);
  // A mesh of 100 points lacks many of the indices used above, and then nothing is masked.
  expect(buildFacialFeatureMask([faceWith({}, [0.5, 0.5], 100)], 8, 8)).toEqual(new Float32Array(64).fill(1));
});

test('whitening lightens skin without making it pink, and neither the eyes of a face in full view nor of one in profile', async () => {
  const size = { width: 128, height: 128 };
  const rgb = Float32Array.from({ length: 3 * 128 * 128 }, (_, i) => [0.78, 0.6, 0.52][i % 3]);
  const skin = { data: new Float32Array(32 * 32).fill(1), width: 32, height: 32 };
  const [eye, mouth] = [
    { x: 0.575, y: 0.4 },
    { x: 0.55, y: 0.65 },
  ];
  // Seen from the side, both eyes fall on one place and so do the corners of the mouth.
  const profile = {
    ...{ left: 0.3, top: 0.2, right: 0.7, bottom: 0.8, score: 0.9 },
    landmarks: {
      rightEye: eye,
      leftEye: eye,
      noseTip: { x: 0.65, y: 0.5 },
      mouthRight: mouth,
      mouthLeft: mouth,
    },
  };
  // The features are taken out once by a mesh and once by a detected face without one; both have
  // to protect the eye.
  for (const bareSkin of [withoutFeatures(skin, [FACE], []), withoutFeatures(skin, [], [profile])]) {
    const edited = await applyEdit(
      { rgb, ...size },
      { skinWhitenStrength: 1 },
      { findings: { skin, bareSkin } },
    );
    // Green on a scale of 255. The frame has one colour throughout, so its first pixel serves for
    // comparison everywhere.
    const change = (x: number, y: number) => 255 * (edited.rgb[3 * (128 * y + x) + 1] - rgb[1]);
    expect(change(64, 19)).toBeGreaterThan(10);
    const [red, green] = edited.rgb.subarray(3 * (128 * 19 + 64));
    // A smaller lead of red over green means that the skin got lighter without turning pink.
    expect(red - green).toBeLessThan(rgb[0] - rgb[1]);
    expect(Math.abs(change(74, 51))).toBeLessThan(2);
  }
});

test.each([
  { skin: 'brown', colour: [0.66, 0.49, 0.4], least: 0.01, most: 0.03 },
  { skin: 'fair', colour: [0.92, 0.78, 0.7], least: 0.05, most: 0.08 },
])('$skin skin that is whitened as well takes on red, but never looks like salmon', async (given) => {
  const rgb = Float32Array.from({ length: 3 * 64 }, (_, i) => given.colour[i % 3]);
  const skin = { data: new Float32Array(4).fill(1), width: 2, height: 2 };
  const redness = async (whiten: number, rosy: number) => {
    const [red, green] = await toneSkin(rgb, 8, 8, { whiten, rosy, skin });
    return red - green;
  };
  // Whitening is the same on both sides, so the difference is what `rosy` adds on top of it.
  const added = (await redness(1, 1)) - (await redness(1, 0));
  expect(added).toBeGreaterThan(given.least);
  expect(added).toBeLessThan(given.most);
});

describe('face fix', () => {
  const SIZE = 300;
  const SKIN = [0.6, 0.45, 0.35];
  // Like `FACE`, with four more points for the outline: at 300 pixels it reaches from 60 to 255
  // down and from 90 to 210 across.
  const face = faceWith({
    ...{ 33: [0.38, 0.4], 133: [0.47, 0.4], 159: [0.425, 0.38], 145: [0.425, 0.42] },
    ...{ 263: [0.62, 0.4], 362: [0.53, 0.4], 386: [0.575, 0.38], 374: [0.575, 0.42] },
    ...{ 61: [0.42, 0.65], 291: [0.58, 0.65], 98: [0.46, 0.55], 327: [0.54, 0.55] },
    ...{ 10: [0.5, 0.2], 152: [0.5, 0.85], 234: [0.3, 0.5], 454: [0.7, 0.5] },
    ...brow(BROWS[0], 0.38, 0.47),
    ...brow(BROWS[1], 0.62, 0.53),
  });
  const skin = { data: new Float32Array(60 * 60).fill(1), width: 60, height: 60 };
  const withDisc = (around: number[], colour: number[], x: number, y: number, radius: number) =>
    Float32Array.from({ length: 3 * SIZE * SIZE }, (_, i) => {
      // Element 902 belongs to pixel 300, which is column 0 of row 1, and is its blue. A radius of
      // 0 contains no pixel and gives a plain frame.
      const [column, row] = [Math.floor(i / 3) % SIZE, Math.floor(i / 3 / SIZE)];
      return (Math.hypot(column - x, row - y) < radius ? colour : around)[i % 3];
    });
  const colourAt = (rgb: Float32Array, x: number, y: number) => [
    ...rgb.subarray(3 * (SIZE * y + x)).subarray(0, 3),
  ];
  const fix = (rgb: Float32Array, deoil: number, darkCircle: number, faces = [face]) =>
    applyFaceFix(rgb, SIZE, SIZE, skin, faces, deoil, darkCircle);

  test('shine goes, and all else stays', () => {
    const shining = withDisc(SKIN, [1, 0.98, 0.95], 210, 160, 20);
    // A copy, to show that the fix doesn't write into the frame it is given.
    const given = shining.slice();
    const fixed = fix(shining, 1, 1);
    expect(shining).toEqual(given);
    expect(colourAt(fixed, 210, 160)[1]).toBeLessThan(0.9);
    for (const [x, y] of [
      [90, 80],
      [5, 5],
    ])
      expect(colourAt(fixed, x, y)).toEqual(colourAt(shining, x, y).map((value) => expect.closeTo(value, 4)));
    // The same bright colour within an eye, where it has to stay.
    const eye = withDisc(SKIN, [1, 0.98, 0.95], 172, 120, 10);
    expect(colourAt(fix(eye, 1, 0), 172, 120)).toEqual(
      [1, 0.98, 0.95].map((value) => expect.closeTo(value, 4)),
    );
  });

  test('shine on a cheek in the light does not become a dark spot by the shade around that', () => {
    const cheek = withDisc([0.55, 0.38, 0.3], [0.85, 0.64, 0.55], 198, 165, 26);
    // The small disc is drawn on black, and wherever it is 0 the cheek shows through.
    const shining = withDisc([0, 0, 0], [0.92, 0.74, 0.69], 198, 165, 8).map((value, i) => value || cheek[i]);
    const fixed = fix(shining, 1, 0);
    // 13 pixels below the centre is outside the shine, with its radius of 8, but still on the lit
    // cheek, with its radius of 26. The spot must lose brightness without falling below that.
    const [spot, beside] = [colourAt(fixed, 198, 165)[1], colourAt(fixed, 198, 178)[1]];
    expect(spot).toBeLessThan(0.7);
    expect(spot).toBeGreaterThan(beside);
  });

  test('the broad shine of a flash leaves a forehead in the colour of the skin around it, and its brows alone', () => {
    const linear = SKIN.map(linearFromSrgb);
    const shining = withDisc(SKIN, SKIN, 0, 0, 0).map((_, i) => {
      const [x, y] = [Math.floor(i / 3) % SIZE, Math.floor(i / 3 / SIZE)];
      // The fourth power makes a flat top with a soft edge: 0.7 of linear light is added in the
      // middle, and half of that, 0.35, on the rim of the ellipse.
      const away = Math.hypot((x - 150) / 30, (y - 76) / 14) ** 4;
      return srgbFromLinear(Math.min(1, linear[i % 3] + 0.7 / (1 + away)));
    });
    const hair = [0.2, 0.14, 0.1];
    // A strip of dark hair at the height of the brows, 0.34 of 300.
    for (let x = 118; x < 138; x++) shining.set(hair, 3 * (SIZE * 102 + x));
    const fixed = fix(shining, 1, 0);
    for (const x of [130, 150, 170]) {
      const [red, green, blue] = colourAt(fixed, x, 76);
      // Makes sure that the shine was strong here to begin with; the blue of the skin itself is
      // 0.35.
      expect(colourAt(shining, x, 76)[2]).toBeGreaterThan(0.8);
      expect(green).toBeLessThan(SKIN[1] + 0.12);
      expect(green).toBeGreaterThan(SKIN[1] - 0.02);
      // Shine is nearly white, so merely darkening it would leave grey. At least 0.175 of the
      // skin's 0.25 between red and blue has to be there.
      expect(red - blue).toBeGreaterThan(0.7 * (SKIN[0] - SKIN[2]));
    }
    expect(colourAt(fixed, 128, 102)).toEqual(hair.map((value) => expect.closeTo(value, 2)));
  });

  test('a forehead half in strong light keeps its form at full strength, and loses more shine than at half', () => {
    const mesh = faceMesh({ width: SIZE, height: SIZE }, { x: 150, y: 150, width: 180 });
    const linear = SKIN.map(linearFromSrgb);
    const lit = withDisc(SKIN, SKIN, 0, 0, 0).map((_, i) => {
      // A smooth step around column 165: half of the light arrives there, and nearly all of it at
      // column 182, where the colour is measured.
      const towardsLight = 1 / (1 + Math.exp((165 - (Math.floor(i / 3) % SIZE)) / 4));
      return srgbFromLinear(linear[i % 3] + 0.3 * towardsLight);
    });
    const [half, full] = [0.5, 1].map((strength) => colourAt(fix(lit, strength, 0, [mesh]), 182, 42)[1]);
    expect(full).toBeLessThan(half - 0.005);
    // More than 0.57 in green, against 0.45 for unlit skin: the lit half must still look lit.
    expect(full).toBeGreaterThan(SKIN[1] + 0.12);
  });

  test('no pale spot stays at the outer end of a brow', () => {
    const mesh = faceMesh({ width: SIZE, height: SIZE }, { x: 150, y: 150, width: 180 });
    // The middle between points 70 and 46 of the mesh, in pixels.
    const [x, y] = [0, 1].map((axis) =>
      Math.round((SIZE * (mesh.landmarks[2 * 70 + axis] + mesh.landmarks[2 * 46 + axis])) / 2),
    );
    const fixed = fix(withDisc(SKIN, [0.95, 0.9, 0.88], x, y, 14), 1, 0, [mesh]);
    expect(colourAt(fixed, x, y)[1]).toBeLessThan(0.6);
  });

  test('beside the bright rim that a light from behind draws, dark circles take the colour of the cheek', () => {
    const mesh = faceMesh({ width: SIZE, height: SIZE }, { x: 150, y: 150, width: 200 });
    const [x, y] = [0, 1].map((axis) => Math.round(SIZE * mesh.landmarks[2 * 33 + axis]));
    const cheek = [0.5, 0.33, 0.26];
    const tired = withDisc(cheek, [0.42, 0.28, 0.24], x + 8, y + 12, 12);
    for (let row = 0; row < SIZE; row++) {
      // A bright, bluish strip 14 columns wide beside the eye. Taken for skin, it would pull the
      // repaired colour towards blue.
      for (let column = x - 22; column < x - 8; column++)
        tired.set([0.8, 0.82, 0.9], 3 * (SIZE * row + column));
    }
    const fixed = colourAt(fix(tired, 0, 1, [mesh]), x + 5, y + 12);
    expect(fixed).toEqual(cheek.map((value) => expect.closeTo(value, 1)));
    // Stricter than the line above, which allows 0.05: the strip's blue of 0.9 must hardly show.
    expect(fixed[2]).toBeLessThan(0.28);
  });

  test('dark circles get lighter, and come close to the skin around them', () => {
    const tired = withDisc([0.75, 0.62, 0.55], [0.6, 0.46, 0.44], 128, 132, 10);
    const fixed = fix(tired, 0, 1);
    const [red, green] = colourAt(fixed, 128, 132);
    expect(red).toBeGreaterThan(0.68);
    // Not lighter than the skin around, whose green is 0.62.
    expect(green).toBeLessThan(0.62);
    expect(colourAt(fixed, 200, 250)).toEqual([0.75, 0.62, 0.55].map((value) => expect.closeTo(value, 4)));
    const crease = 3 * (SIZE * 132 + 128);
    // Compares the green of a pixel with the one three rows below, as a row takes 3 * SIZE
    // elements.
    const contrast = (rgb: Float32Array) => rgb[crease + 1] / rgb[crease + 1 + 9 * SIZE];
    tired.set([0.3, 0.2, 0.18], crease);
    // A fine dark line has to keep its contrast, about 0.2 to 0.46, while the area around it gets
    // lighter.
    expect(contrast(fix(tired, 0, 1))).toBeCloseTo(contrast(tired), 1);
    // Far darker than a tired eye's shade; whatever the fix makes of it, it must not darken it
    // further.
    const rim = withDisc([0.75, 0.62, 0.55], [0.22, 0.16, 0.18], 128, 132, 10);
    expect(colourAt(fix(rim, 0, 1), 128, 132)[1]).toBeGreaterThanOrEqual(0.16 - 1e-5);
  });

  test('without work or a face, the frame comes back itself', () => {
    const frame = withDisc(SKIN, SKIN, 0, 0, 0);
    // The very same array, not an equal copy: for strengths of 0, for no faces, and for a mesh
    // with too few points.
    expect(fix(frame, 0, 0)).toBe(frame);
    expect(fix(frame, 1, 1, [])).toBe(frame);
    expect(fix(frame, 1, 1, [faceWith({}, [0.5, 0.5], 100)])).toBe(frame);
  });
});
