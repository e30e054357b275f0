import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import type { RawSourceMeta } from '#shared/decode-types';
import { RAW_WB_MODES, type RawWbMode } from '#shared/editor-types';
import { writeDng, type DngOptions } from '../../../tests/support/dng';
import { applyColorGrade } from './apply-color-grade';
import { decodePreviewSource } from './decode-preview';
import { decodeRawSource, lensCorrectWarning } from './decode-raw';

const WIDTH = 600;
const HEIGHT = 400;
let folder: string;
beforeAll(async () => void (folder = await mkdtemp(join(tmpdir(), 'develop-'))));
afterAll(() => rm(folder, { recursive: true }));

/** Greys from black to white under a few colours. */
function chart(brightness = 1) {
  const rgb = Buffer.alloc(WIDTH * HEIGHT * 3);
  const colours = [
    [1, 1, 1],
    [1, 0.75, 0.62],
    [0.5, 0.7, 1],
    [0.6, 1, 0.5],
  ];
  for (let y = 0, i = 0; y < HEIGHT; y++) {
    const colour = colours[Math.floor((y * 4) / HEIGHT)];
    for (let x = 0; x < WIDTH; x++)
      for (const share of colour) rgb[i++] = (250 * brightness * share * x) / WIDTH;
  }
  return { width: WIDTH, height: HEIGHT, rgb };
}

let written = 0;
async function dng(options?: DngOptions, picture = chart()) {
  const path = join(folder, `${written++}.dng`);
  await writeDng(path, picture, options);
  return path;
}

interface Development {
  wb?: RawWbMode;
  lens?: boolean;
  temperature?: number;
  tint?: number;
}

const develop = (
  path: string,
  { wb = 'as_shot', lens = false, temperature = 0, tint = 0 }: Development = {},
) => decodeRawSource(path, 0, wb, lens, 'off', temperature, tint);

function meanOf({ rgb }: { rgb: Float32Array }) {
  const sum = [0, 0, 0];
  rgb.forEach((value, i) => (sum[i % 3] += value));
  return sum.map((value) => (value * 3) / rgb.length) as [number, number, number];
}
const warmth = (mean: number[]) => mean[0] - mean[2];
const greenness = (mean: number[]) => mean[1] - (mean[0] + mean[2]) / 2;

describe('white balance', () => {
  test('sliders start at the photo and move it evenly, warmer and towards magenta', async () => {
    const path = await dng();
    const plain = await develop(path);
    expect(plain.raw).toMatchObject({ wbFromKelvin: false, wbMode: 'as_shot' });
    expect(Math.abs(plain.raw!.baseKelvin! - 6504)).toBeLessThan(60);

    const byTemperature = await Promise.all(
      [-1, -0.5, 0.001, 0.5, 1].map((temperature) => develop(path, { temperature })),
    );
    const warmths = byTemperature.map((developed) => warmth(meanOf(developed)));
    expect(warmths).toEqual([...warmths].sort((a, b) => a - b));
    expect(warmths[4] - warmths[0]).toBeGreaterThan(0.1);
    expect(Math.abs(warmths[2] - warmth(meanOf(plain)))).toBeLessThan(0.002);
    expect(byTemperature[0].raw).toMatchObject({ wbFromKelvin: true });

    const greens = await Promise.all(
      [-1, -0.3, 0.3, 1].map(async (tint) => greenness(meanOf(await develop(path, { tint })))),
    );
    expect(greens).toEqual([...greens].sort((a, b) => b - a));
  });

  test('what a drag shows is what the development brings', async () => {
    const path = await dng({ exposure: 0.5 });
    const plain = await develop(path);
    for (const edit of [{ temperature: 0.5 }, { temperature: -0.7 }, { tint: 0.5 }]) {
      const developed = meanOf(await develop(path, edit));
      const { rgb } = await applyColorGrade(plain.rgb, WIDTH, HEIGHT, edit);
      const dragged = meanOf({ rgb });
      developed.forEach((value, i) => expect(Math.abs(value - dragged[i])).toBeLessThan(0.02));
    }
  });

  test('modes go from blue to warm as their lights go from warm to blue, and auto finds the grey', async () => {
    const path = await dng();
    const modes = ['tungsten', 'fluorescent', 'daylight', 'cloudy', 'shade'] as const;
    const developed = await Promise.all(modes.map((wb) => develop(path, { wb })));
    expect(developed.map(({ raw }) => raw!.wbMode)).toEqual(modes);
    expect(developed[0].raw!.availableWbModes.toSorted()).toEqual([...RAW_WB_MODES].sort());
    const warmths = developed.map((result) => warmth(meanOf(result)));
    expect(warmths).toEqual([...warmths].sort((a, b) => a - b));

    const { rgb } = await develop(path, { wb: 'auto' });
    const grey = (50 * WIDTH + 300) * 3;
    expect(Math.max(...rgb.slice(grey, grey + 3)) - Math.min(...rgb.slice(grey, grey + 3))).toBeLessThan(
      0.06,
    );
  });
});

describe('brightness', () => {
  test.each([
    ['bright', 1, 1],
    ['dark', 0.2, 2.9],
    ['almost black', 0.05, 4],
  ])('a %s scene is lifted by what it lacks', async (_, exposure, scale) => {
    const { raw } = await develop(await dng({ exposure }));
    expect(Math.abs(raw!.exposureScale! - scale)).toBeLessThan(0.25);
  });

  test('and colours are those of the camera’s own JPEG, in every size', async () => {
    const scene = chart();
    const look = scene.rgb.map((value) => 255 * (1 - (1 - value / 255) ** 1.6));
    const jpeg = await sharp(look, { raw: { width: WIDTH, height: HEIGHT, channels: 3 } })
      .jpeg({ quality: 95 })
      .toBuffer();
    const path = await dng({ exposure: 0.4, preview: { jpeg, width: WIDTH, height: HEIGHT } });
    for (const edge of [WIDTH, 200]) {
      const developed = await decodeRawSource(path, edge, 'as_shot', false, 'off', 0, 0);
      const camera = await sharp(jpeg).resize(developed.width).raw().toBuffer();
      const difference = developed.rgb.reduce((sum, value, i) => sum + Math.abs(value * 255 - camera[i]), 0);
      expect(difference / camera.length).toBeLessThan(5);
    }
  });
});

test.each([
  ['a column', [1, 0, 2, 1]],
  ['a row', [1, 2, 0, 1]],
] as const)('a colour filter that is off by %s is put right', async (_, filter) => {
  const sound = await develop(await dng());
  const mended = await develop(await dng({ filter: [...filter] }));
  expect([sound.raw!.cfaParityFlipped, mended.raw!.cfaParityFlipped]).toEqual([undefined, true]);
  expect(Buffer.from(mended.rgb.buffer).equals(Buffer.from(sound.rgb.buffer))).toBe(true);
});

test('rebuilt highlights go over into white without an edge, whatever lies around them', async () => {
  const colours = [[1, 0.88, 0.35], [0.5, 1, 0.6], [0.4, 0.5, 1]]; // prettier-ignore
  const rgb = Buffer.alloc(WIDTH * HEIGHT * 3);
  for (let y = 0, i = 0; y < HEIGHT; y++) {
    for (let x = 0; x < WIDTH; x++) {
      for (const share of colours[Math.floor(y / 48) % 3]) rgb[i++] = (255 * share * x) / WIDTH;
    }
  }
  const path = await dng({ exposure: 4 }, { width: WIDTH, height: HEIGHT, rgb });
  const { rgb: developed } = await develop(path, { temperature: 0.02 });
  for (const y of [168, 216, 264]) {
    const row = developed.subarray((y * WIDTH + 200) * 3, (y * WIDTH + WIDTH - 3) * 3);
    expect(Math.max(...row.subarray(3).map((value, i) => Math.abs(row[i] - value)))).toBeLessThan(0.04);
  }
});

test('denoising a reduced picture does not wash out small pale colours that the file keeps', async () => {
  const isLip = (x: number) => x % 60 >= 24 && x % 60 < 36;
  const rgb = Buffer.alloc(WIDTH * HEIGHT * 3);
  for (let i = 0; i < WIDTH * HEIGHT; i++) rgb.set([186, isLip(i % WIDTH) ? 130 : 150, 128], 3 * i);
  const path = await dng({ noise: 400 }, { width: WIDTH, height: HEIGHT, rgb });
  const [file, preview] = await Promise.all(
    [0, WIDTH / 2].map(async (longEdge) => {
      const developed = await decodeRawSource(path, longEdge, 'as_shot', false, 'strong', 0, 0);
      const redness = [0, 0];
      developed.rgb.forEach((value, i) => {
        const x = (Math.floor(i / 3) % developed.width) * (WIDTH / developed.width);
        if (i % 3 < 2) redness[isLip(x) ? 1 : 0] += (i % 3 ? -value : value) / developed.rgb.length;
      });
      // Skin is four times as wide.
      return 4 * redness[1] - redness[0];
    }),
  );
  expect(file).toBeGreaterThan(0.01);
  expect(preview).toBeGreaterThan(0.4 * file);
});

test('strong denoising leaves no coloured dots of hot pixels', async () => {
  const rgb = Buffer.alloc(WIDTH * HEIGHT * 3);
  for (let i = 0; i < WIDTH * HEIGHT; i++) rgb.set(i % 997 === 0 ? [255, 255, 255] : [92, 58, 44], 3 * i);
  const path = await dng({ noise: 100 }, { width: WIDTH, height: HEIGHT, rgb });
  const developed = await decodeRawSource(path, 0, 'as_shot', false, 'strong', 0, 0);
  const mean = meanOf(developed);
  const furthest = developed.rgb.reduce((most, value, i) => Math.max(most, Math.abs(value - mean[i % 3])), 0);
  expect(furthest).toBeLessThan(0.1);
});

test('the same values give the same pixels, by either door', async () => {
  const path = await dng({ noise: 100 });
  const choices = [1024, 'as_shot', true, 'medium', 0.4, -0.2] as const;
  const first = await decodeRawSource(path, ...choices);
  expect(first.raw).toMatchObject({
    denoisePath: 'classical_v2',
    demosaicQuality: 'dht',
    wbFromKelvin: true,
  });
  const same = (rgb: Float32Array) => Buffer.from(rgb.buffer).equals(Buffer.from(first.rgb.buffer));
  expect(same((await decodeRawSource(path, ...choices)).rgb)).toBe(true);
  const options = { rawSource: 'libraw', denoiseMode: 'medium', wbTemperature: 0.4, wbTint: -0.2 } as const;
  expect(same((await decodePreviewSource(path, 1024, options)).rgb)).toBe(true);
});

describe('lens correction', () => {
  const lens = {
    make: 'Canon',
    model: 'Canon EOS 5D Mark III',
    lens: 'EF24-105mm f/4L IS USM',
    focalMm: 24,
    aperture: 4,
  };

  test('straightens barrel distortion and brightens the corners', async () => {
    // Two marks on the diagonal: the lens has pulled the outer one in by more.
    // Below them it is bright, so that nothing needs lifting.
    const rgb = Buffer.alloc(WIDTH * HEIGHT * 3, 90).fill(250, (WIDTH * HEIGHT * 3 * 2) / 3);
    for (const share of [0.4, 0.9]) {
      const [x, y] = [WIDTH / 2 - (share * WIDTH) / 2, HEIGHT / 2 - (share * HEIGHT) / 2].map(Math.round) as [
        number,
        number,
      ];
      for (let row = -3; row <= 3; row++)
        rgb.fill(250, ((y + row) * WIDTH + x - 3) * 3, ((y + row) * WIDTH + x + 4) * 3);
    }
    const path = await dng(lens, { width: WIDTH, height: HEIGHT, rgb });
    const distances = async (on: boolean) => {
      const developed = await develop(path, { lens: on });
      const marks: number[] = [];
      let inMark = false;
      for (let x = 0; x < WIDTH / 2; x++) {
        const green = developed.rgb[(Math.round((x * HEIGHT) / WIDTH) * WIDTH + x) * 3 + 1];
        if (!inMark && green > 0.85) marks.push(WIDTH / 2 - x);
        inMark = green > (inMark ? 0.6 : 0.85);
      }
      return { marks, corner: developed.rgb[1], raw: developed.raw! };
    };
    const [off, on] = [await distances(false), await distances(true)];
    expect(on.raw).toMatchObject({
      lensCorrectApplied: true,
      lensCorrectDetail: 'distortion+vignette applied',
    });
    expect(on.raw.lensCorrectMatch).toContain('24-105mm');
    expect(on.marks[0] / on.marks[1]).toBeGreaterThan((off.marks[0] / off.marks[1]) * 1.01);
    expect(on.corner).toBeGreaterThan(off.corner * 1.1);
  });

  test.each<[string | null, Partial<RawSourceMeta> | null, boolean]>([
    [null, null, true],
    [null, { lensCorrectDetail: 'not linked' }, false],
    [null, { decodeSource: 'embedded', lensCorrectDetail: 'not linked' }, true],
    [null, { lensCorrectApplied: true, lensCorrectDetail: 'not linked' }, true],
    [null, { lensCorrectDetail: 'no lens match in lensfun DB (1171 lenses)' }, true],
    ['未包含 Lensfun', { lensCorrectDetail: 'lensfun not linked; install liblensfun' }, true],
    ['缺少镜头数据库', { lensCorrectDetail: 'database not found' }, true],
  ])('warns %s for %j, switched on: %s', (warning, raw, on) => {
    const text = lensCorrectWarning(raw as RawSourceMeta | null, on);
    if (warning) expect(text).toContain(warning);
    else expect(text).toBeNull();
  });
});
