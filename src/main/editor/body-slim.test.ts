/*
 * Checks how the sliders bend a person, first on painted pixels and then on the bare mapping. The
 * first group has a pose without usable joints, so the mask's outline steers the torso. The others
 * build a standing figure from joints and a matching mask, and ask for a place in the new picture
 * where its content came from. Such a mapping runs backwards: a source further from the middle
 * than the place itself means the body got slimmer. Most of these checks run for an upright photo
 * and for the same one on its side, with places converted so that both share their expected
 * numbers.
 */
import { describe, expect, test } from 'vitest';
import type { BodyPoseGeom } from '#shared/body-pose';
import { clamp } from '#shared/clamp';
import { BODY_SLIM_DEFAULTS, type BodySlimProcessParams } from '#shared/process-params';
import type { Point } from '#shared/rect';
import { applyBodySlim, bodyFields } from './body-slim';
import { warpOf } from './stages/warp-fields';

const WIDTH = 200;
const HEIGHT = 300;

describe('without joints, the outline of the person counts', () => {
  // The person fills columns 50 to 149 of each row: the middle is at 100, the half-width 50
  // pixels.
  const maskData = Float32Array.from({ length: WIDTH * HEIGHT }, (_, i) =>
    i % WIDTH >= 50 && i % WIDTH < 150 ? 1 : 0,
  );
  // A negative line means the pose doesn't tell it, and all-zero keypoints count as unseen joints.
  // Each test sets just the lines it needs.
  const lines = { shoulderY: -1, hipY: -1, kneeY: -1, ankleY: -1 };
  const poseWith = (seen: Partial<typeof lines>): BodyPoseGeom => ({
    ...{ ...lines, ...seen, keypoints: new Float32Array(99) },
    ...{ maskData, maskWidth: WIDTH, maskHeight: HEIGHT },
  });
  const grey = () => new Float32Array(3 * WIDTH * HEIGHT).fill(0.5);
  const pixel = (rgb: Float32Array, x: number, y: number) => [...rgb.subarray(3 * (y * WIDTH + x), 3 * (y * WIDTH + x) + 3)]; // prettier-ignore
  const paint = (rgb: Float32Array, isRed: (x: number, y: number) => boolean) => {
    for (let i = 0; i < WIDTH * HEIGHT; i++)
      if (isRed(i % WIDTH, Math.floor(i / WIDTH))) rgb.set([0.9, 0.1, 0.1], 3 * i);
  };
  const apply = (rgb: Float32Array, pose: BodyPoseGeom | null, sliders: Partial<BodySlimProcessParams>) =>
    applyBodySlim(rgb, WIDTH, HEIGHT, pose, { ...BODY_SLIM_DEFAULTS, ...sliders });
  const torso = poseWith({ shoulderY: 60 / 300, hipY: 180 / 300 });

  test('the torso gets slim, and all else stays', () => {
    const given = grey();
    // One dot lies on the torso, the other far out in the background.
    paint(given, (x, y) => Math.hypot(x - 130, y - 120) <= 3 || Math.hypot(x - 10, y - 120) <= 3);
    const slim = apply(given, torso, { bodySlim: 1 });
    // Full strength takes 28 percent of the half-width, 14 of 50 pixels. A place 22 right of the
    // middle shows what was at 22 + 22 * 14 / 36, about 30.6, so the dot from 130 appears at 122.
    const [red, green] = pixel(slim, 122, 120);
    expect([red > 0.6, red > green]).toEqual([true, true]);
    expect(pixel(slim, 10, 120)[0]).toBeGreaterThan(0.6);
    // Shoulders are at row 60 and hips at 180, and slimming ends 1.55 times that distance down, at
    // row 246. Rows 250 and 20 lie outside.
    for (const [x, y] of [
      [100, 250],
      [100, 20],
    ])
      expect(pixel(slim, x, y)).toEqual(pixel(given, x, y));
  });

  test('legs get longer', () => {
    const given = grey();
    paint(given, (_, y) => y >= 190 && y <= 196);
    const legs = poseWith({ hipY: 100 / 300, kneeY: 180 / 300, ankleY: 260 / 300 });
    const long = apply(given, legs, { longLeg: 1 });
    // The legs are 160 rows long and get 8 percent, 12.8 rows, of which 15 percent comes from
    // above the hips. Row 200 therefore shows about row 194, within the painted band.
    const [red, green] = pixel(long, 100, 200);
    expect([red > 0.6, red > green]).toEqual([true, true]);
    expect(pixel(long, 100, 0)[0]).toBeCloseTo(0.5, 4);
  });

  test('nothing to do leaves the very frame', () => {
    const given = grey();
    const nobody = { ...torso, maskData: new Float32Array(0), maskWidth: 0, maskHeight: 0 };
    // Identity, not equality: with no fields the input array itself is returned, without a copy.
    expect(apply(given, torso, {})).toBe(given);
    for (const pose of [null, nobody]) expect(apply(given, pose, { bodySlim: 1 })).toBe(given);
    expect(applyBodySlim(given, 0, 0, torso, { ...BODY_SLIM_DEFAULTS, bodySlim: 1 })).toBe(given);
  });
});

/** Standing upright with hanging arms, in a photo twice as high as wide; places are shares of its height. */
const JOINTS: Record<number, [number, number]> = {
  ...{
    11: [0.31, 0.25],
    12: [0.19, 0.25],
    13: [0.34, 0.4],
    14: [0.16, 0.4],
    15: [0.34, 0.52],
    16: [0.16, 0.52],
  },
  ...{
    23: [0.285, 0.5],
    24: [0.215, 0.5],
    25: [0.28, 0.68],
    26: [0.22, 0.68],
    27: [0.28, 0.86],
    28: [0.22, 0.86],
  },
  ...{ 29: [0.28, 0.88], 30: [0.22, 0.88], 31: [0.29, 0.9], 32: [0.21, 0.9] },
};
/**
 * Joints are given in heights of the upright photo, so x runs from 0 to 0.5 only.
 */
const ASPECT = 0.5;

type Turn = 'upright' | 'on its side';
/** The same photo as stored by a camera that was held upright: its head lies on the left. */
const turned = ([x, y]: [number, number], turn: Turn): Point =>
  turn === 'upright' ? { x: x / ASPECT, y } : { x: y, y: 1 - x / ASPECT };

/**
 * Keypoints are triples of x, y and confidence, as fractions of the photo's own width and height.
 * Joint 11 at [0.31, 0.25] becomes (0.62, 0.25) upright and (0.25, 0.38) on its side.
 */
function standing(turn: Turn, joints = JOINTS): BodyPoseGeom {
  const keypoints = new Float32Array(99);
  for (const [joint, place] of Object.entries(joints)) {
    const { x, y } = turned(place, turn);
    keypoints.set([x, y, 1], 3 * Number(joint));
  }
  // Not turned along with the joints: once shoulders are seen, the bending goes by the spine
  // instead of these lines.
  const lines = { shoulderY: 0.25, hipY: 0.5, kneeY: 0.68, ankleY: 0.86 };
  const [maskWidth, maskHeight] = turn === 'upright' ? [100, 200] : [200, 100];
  const maskData = Float32Array.from({ length: maskWidth * maskHeight }, (_, cell) => {
    const place = { x: ((cell % maskWidth) + 0.5) / maskWidth, y: (Math.floor(cell / maskWidth) + 0.5) / maskHeight }; // prettier-ignore
    return isPerson(upright(place, turn), joints) ? 1 : 0;
  });
  return { ...lines, keypoints, maskData, maskWidth, maskHeight };
}

/**
 * Exactly undoes turned; the mask and the checks both rely on that.
 */
const upright = ({ x, y }: Point, turn: Turn): Point =>
  turn === 'upright' ? { x: x * ASPECT, y } : { x: (1 - y) * ASPECT, y: x };

const BONES = [[11, 13], [13, 15], [12, 14], [14, 16], [23, 25], [25, 27], [24, 26], [26, 28]]; // prettier-ignore
const LIMB = 0.016;

/**
 * A box for the torso, and around each bone all that is closer than LIMB, with round ends.
 */
function isPerson({ x, y }: Point, joints: typeof JOINTS): boolean {
  if (y > 0.25 && y < 0.5 && Math.abs(x - 0.25) < 0.055) return true;
  return BONES.some(([from, to]) => {
    const [[ax, ay], [bx, by]] = [joints[from], joints[to]];
    const part = clamp(((x - ax) * (bx - ax) + (y - ay) * (by - ay)) / ((bx - ax) ** 2 + (by - ay) ** 2), 0, 1); // prettier-ignore
    return Math.hypot(ax + part * (bx - ax) - x, ay + part * (by - ay) - y) < LIMB;
  });
}

/** Where what shows at a place was before, both as shares of the upright photo's height. */
function sourceOf(turn: Turn, sliders: Partial<BodySlimProcessParams>, joints = JOINTS) {
  const photo = turn === 'upright' ? { width: 500, height: 1000 } : { width: 1000, height: 500 };
  const warp = warpOf(bodyFields(standing(turn, joints), sliders, photo));
  return (x: number, y: number) => {
    return upright(warp(turned([x, y], turn)), turn);
  };
}

describe.each<Turn>(['upright', 'on its side'])('a body in a photo that is %s', (turn) => {
  test('gets a slim waist; its arms move along, and the background soon lies still', () => {
    const from = sourceOf(turn, { bodySlim: 1 });
    expect(from(0.25, 0.375).x).toBeCloseTo(0.25, 3);
    expect(from(0.29, 0.375).x).toBeGreaterThan(0.3);
    // From just below the shoulders on, in full.
    const [chest, middle] = [0.326, 0.375].map((y) => from(0.25 + 0.02, y).x);
    // 0.326 is 0.304 of the way from shoulders to hips, just past the 0.3 where slimming reaches
    // full strength.
    expect(chest).toBeCloseTo(middle, 3);
    // A jacket's hem goes with it, or it would flare.
    const [waist, hem] = [0.375, 0.585].map((y) => from(0.29, y).x - 0.29);
    // At 1.34 torso lengths the fade that starts at 1.3 has barely begun, so nearly all of the
    // shift remains.
    expect(hem).toBeGreaterThan(0.8 * waist);
    // Both edges of an arm by the same.
    const [inner, outer] = [0.3, 0.315].map((x) => from(x, 0.375).x - x);
    expect(inner).toBeGreaterThan(0.008);
    expect(outer).toBeCloseTo(inner, 3);
    // The first place lies beyond the strip of background that gives way, the second above the
    // shoulders, the third 2 torso lengths down, past the end at 1.95.
    for (const [x, y] of [
      [0.42, 0.375],
      [0.29, 0.2],
      [0.29, 0.75],
    ])
      expect(from(x, y).x).toBeCloseTo(x, 4);
  });

  test('gets slim without bending the room: door frames close to it stay, and shelves behind it also where it leans', () => {
    const leaning = Object.fromEntries(
      Object.entries(JOINTS).map(([joint, [x, y]]) => [joint, [x + 0.2 * (0.5 - y), y]]),
    ) as typeof JOINTS;
    const [from, fromLeaning] = [JOINTS, leaning].map((joints) => sourceOf(turn, { bodySlim: 0.6 }, joints));
    expect(from(0.3, 0.4).x).toBeGreaterThan(0.305);
    for (const y of [0.3, 0.35, 0.4, 0.45, 0.5, 0.55, 0.6]) {
      expect(from(0.385, y).x).toBeCloseTo(0.385, 3);
      // The figure leans by about 11 degrees. Below 30 the shift follows the photo's edge instead
      // of the shoulders, so heights don't change.
      for (const x of [0.2, 0.3, 0.36]) expect(fromLeaning(x, y).y).toBeCloseTo(y, 4);
    }
  });

  test('gets slim beside a post that its hand nearly touches, which bows gently', () => {
    const hand: typeof JOINTS = { 13: [0.34, 0.4], 15: [0.385, 0.4] };
    const from = sourceOf(turn, { bodySlim: 1 }, { ...JOINTS, ...hand });
    const moved = (y: number) => from(0.4, y).x - 0.4;
    expect(moved(0.4)).toBeGreaterThan(0.005);
    const slants = Array.from({ length: 70 }, (_, step) => {
      const y = 0.27 + step / 200;
      // Slant is the change of the shift per height: 0.0006 over a step of 0.005 gives 0.12.
      return Math.abs(moved(y + 0.005) - moved(y)) / 0.005;
    });
    expect(Math.max(...slants)).toBeLessThan(0.12);
  });

  test('bows what stands next to its sleeves as gently', () => {
    const from = sourceOf(turn, { bodySlim: 1 });
    const moved = (y: number) => from(0.35, y).x - 0.35;
    const slants = Array.from({ length: 40 }, (_, step) => (moved(0.255 + step / 200) - moved(0.25 + step / 200)) / 0.005); // prettier-ignore
    expect(moved(0.4)).toBeGreaterThan(0.01);
    expect(Math.max(...slants)).toBeLessThan(0.15);
  });

  test('keeps the width of an arm that reaches out of it', () => {
    const arm: typeof JOINTS = { 13: [0.36, 0.36], 15: [0.385, 0.47] };
    const from = sourceOf(turn, { bodySlim: 1 }, { ...JOINTS, ...arm });
    for (const [x, y] of [
      [0.35, 0.36],
      [0.36, 0.4],
      [0.37, 0.44],
    ]) {
      // The source width behind a strip as wide as the arm; a share below 1 means the arm shows
      // wider than it was.
      const width = from(x + LIMB, y).x - from(x - LIMB, y).x;
      expect(width / (2 * LIMB)).toBeGreaterThan(0.85);
    }
  });

  test('gets longer legs; its feet keep their height, and rows stay rows', () => {
    const from = sourceOf(turn, { longLeg: 1 });
    expect(from(0.05, 0.7).y).toBeCloseTo(from(0.45, 0.7).y, 5);
    const [hip, ankle] = [from(0.25, 0.5).y, from(0.25, 0.86).y];
    // The shown 0.36 from hip to ankle comes from 0.3312 of the old picture, a share of 0.92.
    expect((ankle - hip) / 0.36).toBeLessThan(0.93);
    const foot = (from(0.25, 0.92).y - from(0.25, 0.89).y) / 0.03;
    expect(foot).toBeCloseTo(1, 1);
    // The photo's edges stay put, so no empty rows come in.
    expect([from(0.25, 0).y, from(0.25, 1).y]).toEqual([expect.closeTo(0, 5), expect.closeTo(1, 5)]);
  });

  test.each([
    ['armSlim', 0.34, 0.46],
    ['thighSlim', 0.282, 0.59],
    ['calfSlim', 0.28, 0.77],
  ] as const)('"%s" narrows its limb alone', (slider, x, y) => {
    const from = sourceOf(turn, { [slider]: 1 });
    // The place is just inside the limb's edge at 0.016, and its source must lie at least 0.0015
    // further out.
    expect(from(x + 0.015, y).x).toBeGreaterThan(x + 0.0165);
    expect(from(0.25, 0.3)).toEqual({
      x: expect.closeTo(0.25, 3) as number,
      y: expect.closeTo(0.3, 3) as number,
    });
  });
});

test('legs that are not stretched out below the body stay as they are', () => {
  // Ankles at 0.6 leave legs of 0.1, less than 0.6 of the spine's 0.25, so no stretch is made.
  const kneeling = { ...JOINTS, 27: [0.28, 0.6], 28: [0.22, 0.6] } as typeof JOINTS;
  expect(bodyFields(standing('upright', kneeling), { longLeg: 1 }, { width: 500, height: 1000 })).toEqual([]);
});

test('no place is torn or folded, whatever the sliders say', () => {
  const all = { bodySlim: 1, armSlim: 1, thighSlim: 1, calfSlim: 1, longLeg: 1 };
  const from = sourceOf('upright', all);
  const step = 0.002;
  let least = Infinity;
  let most = 0;
  for (let y = 0; y < 1 - step; y += step) {
    for (let x = 0; x < ASPECT - step; x += step) {
      const [here, right, down] = [from(x, y), from(x + step, y), from(x, y + step)];
      // The signed area that a tiny square of the new picture had before. Divided by the square's
      // own area it is 1 where nothing changes, near 0 where content is smeared and negative where
      // it is folded over.
      const area = (right.x - here.x) * (down.y - here.y) - (right.y - here.y) * (down.x - here.x);
      least = Math.min(least, area / step ** 2);
      most = Math.max(most, area / step ** 2);
    }
  }
  expect(least).toBeGreaterThan(0.2);
  expect(most).toBeLessThan(3);
});
