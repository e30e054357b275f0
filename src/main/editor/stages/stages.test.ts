/*
 * Runs whole edits through `applyEdit` and `gradeToRgba` on small synthetic pictures and checks
 * what comes out: pixels, warnings and what was lacked. Most pictures are flat, with masks of one
 * or two cells, so that one or two sampled values tell whether an effect reached its half of the
 * frame. Findings are handed in by the tests, which lets them set apart what was not looked for,
 * what was not found and where masks disagree.
 */
import { expect, test } from 'vitest';
import type { Findings } from '#shared/findings';
import { LOCAL_GRADE_DEFAULTS, type LocalAdjustmentLayer } from '#shared/local-adjustment';
import type { ProcessParams } from '#shared/process-params';
import { quantizeSrgbF32ToRgba8 } from '#shared/quantize-srgb-rgba';
import type { AutoColor } from '../auto-color';
import { gradeToRgba, lastGradeToRgbaMetrics } from '../render-common';
import { applyEdit } from './apply-edit';

const WIDTH = 480;
const HEIGHT = 360;
/**
 * Waves between 0.2 and 0.8, shifted from channel to channel, plus a repeatable grain of about 0.1
 * either way. Values stay within 0.1 and 0.9, clear of black and white.
 */
const picture = Float32Array.from({ length: 3 * WIDTH * HEIGHT }, (_, i) => {
  const [x, y] = [Math.floor(i / 3) % WIDTH, Math.floor(i / 3 / WIDTH)];
  return 0.5 + 0.3 * Math.sin(x / 17 + (i % 3)) * Math.cos(y / 11) + 0.2 * (((i * 7919) % 101) / 101 - 0.5);
});

/**
 * Compares the whole buffers beneath the views, so both arrays must fill theirs from start to end.
 */
const isSame = (a: ArrayBufferView, b: ArrayBufferView) =>
  Buffer.from(a.buffer).equals(Buffer.from(b.buffer));

test('an edit in floats is that of the bytes, and leaves no trace', async () => {
  const params = { exposure: 0.4, lensDistortion: 0.3 };
  // A copy to compare with at the end, as both paths get the same `picture`.
  const given = picture.slice();
  const { pixels } = await gradeToRgba(picture, WIDTH, HEIGHT, params);
  const metrics = lastGradeToRgbaMetrics();
  const { rgb, owned } = await applyEdit({ rgb: picture, width: WIDTH, height: HEIGHT }, params);
  expect(owned).toBe(true);
  expect(isSame(quantizeSrgbF32ToRgba8(rgb, WIDTH, HEIGHT), pixels)).toBe(true);
  // The same object as before, not an equal one: `applyEdit` must not replace the metrics of the
  // last grade.
  expect(lastGradeToRgbaMetrics()).toBe(metrics);
  expect(isSame(picture, given)).toBe(true);
});

/**
 * Enabled and at full opacity, yet with default grading and no blur it has nothing to do. Tests
 * spread it and change one thing to give it work.
 */
const layer: LocalAdjustmentLayer = {
  id: 'a',
  name: '',
  enabled: true,
  providerId: 'sky',
  opacity: 1,
  radialBlurAmount: 0,
  radialBlurMode: 'spin',
  params: LOCAL_GRADE_DEFAULTS,
};
const beauty = { skinWhitenStrength: 0.5, deoilStrength: 0.3, slimFace: 0.2 };
const newBackdrop = { bgReplaceColor: '#ffffff', skyReplacePreset: 'blue', skyReplaceStrength: 0.8 } as const;

// An absent finding was not looked for, null was looked for and isn't there. So `slimFace` reports
// missing landmarks with `{}`, but stays silent with `faces: null`.
test.each<[string, Partial<ProcessParams>, Findings, string[]]>([
  ['people not looked for', beauty, {}, ['美颜未生效：遮罩不可用', '美型未生效：缺少人脸关键点']],
  ['a picture without people', beauty, { skin: null, faces: null }, ['美颜未生效：遮罩不可用']],
  ['a picture without people', newBackdrop, { person: null }, ['换天空未生效：遮罩不可用']],
  [
    'a picture without sky',
    newBackdrop,
    { sky: null, skyBorder: null, person: null },
    ['换天空未生效：未检测到天空'],
  ],
  [
    'a sky that only a later version knows',
    { skyReplacePreset: 'aurora' as never, skyReplaceStrength: 0.8 },
    { person: null },
    ['换天空未生效：当前版本没有这款天空'],
  ],
  ['a layer that changes nothing yet', { localAdjustments: [layer] }, {}, []],
  [
    'a layer that does',
    { localAdjustments: [{ ...layer, radialBlurAmount: 0.5 }] },
    {},
    ['局部调整「天空」未生效：遮罩不可用'],
  ],
])('with %s, %o lacks what it should', async (_, params, findings, told) => {
  // One black pixel will do, since the messages alone are compared.
  const frame = { rgb: new Float32Array(3), width: 1, height: 1 };
  const { warnings, lacked } = await applyEdit(frame, params, { findings });
  // Order counts: warnings come first, then what was lacked.
  expect([...warnings, ...lacked]).toEqual(told);
});

test('what replaces a background has all the colours of the picture, the automatic ones as well', async () => {
  const [width, height] = [40, 30];
  const grey = () => new Float32Array(3 * width * height).fill(0.4);
  const plane = (value: number) => ({ data: Float32Array.of(value), width: 1, height: 1 });
  const backdrop = { plain: { rgb: grey(), width, height }, lift: plane(0) };
  // A person mask of 0 makes the whole frame background, so the sampled pixel shows the backdrop
  // once clean-up is on.
  const findings: Findings = { person: plane(0), backdrop };
  // Twice as light, up to white.
  const table = Float32Array.from({ length: 3 * 27 }, (_, i) => {
    // The node's index along the axis of channel `i % 3`, with red running fastest: `i` = 3 is
    // entry 1, whose red index is 1, while `i` = 4, its green, gives 0. The three nodes hold 0, 1
    // and 1, so an input of 0.4, at 0.8 between the first two, becomes 0.8.
    const node = Math.floor(Math.floor(i / 3) / 3 ** (i % 3)) % 3;
    return Math.min(1, node);
  });
  const autoColor = { table, tableSize: 3 } as AutoColor;
  const edit = async (params: Partial<ProcessParams>) => {
    const { rgb } = await applyEdit({ rgb: grey(), width, height }, params, { findings, autoColor });
    // Red of the pixel in row 15, column 20, the middle of the frame.
    return rgb[3 * (15 * width + 20)];
  };
  for (const exposure of [0, 0.3]) {
    const before = await edit({ exposure });
    // Makes sure that the table was applied at all. Otherwise the next check could pass with the
    // automatic colours missing from both pictures.
    expect(before).toBeGreaterThan(0.7);
    expect(await edit({ exposure, bgCleanupStrength: 1 })).toBeCloseTo(before, 2);
  }
});

test.each<[string, Partial<ProcessParams>]>([
  ['clean-up', { bgCleanupStrength: 1 }],
  ['even light', { bgEvenLightStrength: 1 }],
  ['new background', { bgReplaceColor: '#ffffff' }],
])('%s reaches as far as people are cut out, not only to their coarse mask', async (_, params) => {
  const [width, height] = [40, 30];
  const grey = (value: number) => new Float32Array(3 * width * height).fill(value);
  const halves = (left: number, right: number) => ({
    data: Float32Array.of(left, right),
    width: 2,
    height: 1,
  });
  const backdrop = { plain: { rgb: grey(0.8), width, height }, lift: halves(1, 1) };
  // The coarse mask calls both halves people, the cut-out the left one alone. An effect that went
  // by `person` would leave the right half at 0.4.
  const findings: Findings = { person: halves(1, 1), cutOut: halves(1, 0), backdrop };
  const { rgb } = await applyEdit({ rgb: grey(0.4), width, height }, params, { findings });
  expect(rgb[3 * 15 * width]).toBeCloseTo(0.4, 4);
  // The last value of row 15, thus blue at the right edge: index 1919 for a width of 40. The check
  // above reads index 1800, red at the left edge.
  expect(rgb[3 * 16 * width - 1]).toBeGreaterThan(0.6);
});

test('evened skin stays grey in black and white, and keeps its colour otherwise', async () => {
  const [width, height] = [40, 30];
  const everywhere = { data: Float32Array.of(1), width: 1, height: 1 };
  const area = { left: 0, top: 0, right: 1, bottom: 1 };
  // Lowers red and leaves green alone, so the gap between them, which `redder` measures, must
  // shrink.
  const lessRed = { data: Int8Array.of(-60, 0, 10), range: 1, width: 1, height: 1, area };
  const findings: Findings = { skin: everywhere, faces: [], skinRetouch: lessRed, shine: [lessRed] };
  const change = async (colours: Partial<ProcessParams>, beauty: Partial<ProcessParams>, light = 1) => {
    const edit = async (params: Partial<ProcessParams>) => {
      const skin = [0.7 * light, 0.5 * light, 0.4 * light];
      const rgb = Float32Array.from({ length: 3 * width * height }, (_, i) => skin[i % 3]);
      return (await applyEdit({ rgb, width, height }, { ...colours, ...params }, { findings })).rgb;
    };
    // Both edits share the same colours, so the difference leaves just what the beauty tool did.
    const [before, after] = [await edit({}), await edit(beauty)];
    // Reads the first pixel, which speaks for the frame as both skin and correction are uniform.
    const redder = ([red, green]: Float32Array) => red - green;
    return redder(after) - redder(before);
  };
  for (const beauty of [{ skinRetouchStrength: 1 }, { deoilStrength: 1 }]) {
    expect(await change({}, beauty)).toBeLessThan(-0.07);
    // Without saturation red equals green before the tool; a correction that brought colour back
    // would open a gap.
    expect(await change({ saturation: -1 }, beauty)).toBeCloseTo(0, 3);
    // At a light of 0.4 the skin starts at 0.28, 0.2 and 0.16. The shift must still pass the same
    // bound as on the brighter skin.
    expect(await change({ exposure: 1 }, beauty, 0.4), 'a dark photo, brightened').toBeLessThan(-0.07);
  }
});

test.each(['subject', 'all-skin'] as const)(
  'on a new background, a layer for %s ends where people end',
  async (providerId) => {
    const [width, height] = [40, 30];
    const halves = (left: number, right: number) => ({
      data: Float32Array.of(left, right),
      ...{ width: 2, height: 1 },
    });
    // Both masks still hold 0.6 on the right, where the cut-out holds 0. A layer that went by its
    // own mask alone would lighten the new background there.
    const findings: Findings = { person: halves(1, 0.6), skin: halves(1, 0.6), cutOut: halves(1, 0) };
    const lighter = { ...layer, providerId, params: { ...LOCAL_GRADE_DEFAULTS, exposure: 0.5 } };
    const edit = async (localAdjustments: LocalAdjustmentLayer[]) => {
      const rgb = new Float32Array(3 * width * height).fill(0.4);
      const params = { bgReplaceColor: '#808080', localAdjustments };
      const edited = await applyEdit({ rgb, width, height }, params, { findings });
      return [edited.rgb[3 * 15 * width], edited.rgb[3 * 16 * width - 1]];
    };
    // Without and with the layer: the first of each pair is the left edge, inside the cut-out, the
    // second the right edge, outside it.
    const [[person, beside], [lit, besideLit]] = [await edit([]), await edit([lighter])];
    expect(lit).toBeGreaterThan(person + 0.1);
    expect(besideLit).toBeCloseTo(beside, 3);
  },
);

test('a new background is the same where the picture is finished in memory for a file', async () => {
  const [width, height] = [40, 30];
  const grey = (size: number) => new Float32Array(3 * size).fill(0.4);
  const plane = (value: number) => ({ data: Float32Array.of(value), width: 1, height: 1 });
  const grade = async (rgba?: Uint8ClampedArray<ArrayBuffer>) => {
    // Half as large as the frame on each side, so it has to be scaled up, and built anew for each
    // run so that neither can meet what the other did to it.
    const backdrop = { plain: { rgb: grey(20 * 15), width: 20, height: 15 }, lift: plane(0) };
    const findings: Findings = { person: plane(0), backdrop };
    const params = { exposure: 0.3, bgCleanupStrength: 1 };
    return (await gradeToRgba(grey(width * height), width, height, params, { findings, rgba })).pixels;
  };
  // Byte for byte: given memory for the finished picture may change where it is written, but not a
  // single value.
  expect(isSame(await grade(new Uint8ClampedArray(4 * width * height)), await grade())).toBe(true);
});
