import { beforeAll, describe, expect, test } from 'vitest';
import { defaultProcessParams, distortLens, processColorGradeBundle } from '#pellux-native';
import type { FramePlacement } from '#shared/color-grade-types';
import { applyInspectVignette } from '#shared/inspect-vignette';
import { linearFromSrgb } from '#shared/srgb';
import type { ProcessParams } from '#shared/process-params';

type Params = Partial<ProcessParams>;

const luma = ([r, g, b]: number[]) => 0.2126 * r + 0.7152 * g + 0.0722 * b;
const saturation = (colour: number[]) => (Math.max(...colour) - Math.min(...colour)) / Math.max(...colour);
const warmth = ([r, , b]: number[]) => r - b;
const greenness = ([r, g, b]: number[]) => g - (r + b) / 2;

/** One colour's way through the grade, as a flat patch. */
async function grade(colour: number[], params: Params) {
  const rgb = Float32Array.from({ length: 16 * 16 * 3 }, (_, i) => colour[i % 3]);
  return [...(await processColorGradeBundle(rgb, 16, 16, params)).slice(0, 3)];
}

const band = (index: number, value: number) => Array.from({ length: 8 }, (_, i) => (i === index ? value : 0));
const curves = (moved: Partial<ProcessParams['toneCurves']>) => ({
  toneCurves: { ...defaultProcessParams().toneCurves, enabled: true, ...moved },
});

/** Fine and coarse detail, edges and smooth skies, in every colour. */
function picture(width: number, height: number) {
  const rgb = new Float32Array(width * height * 3);
  for (let y = 0, i = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const edge = Math.sin(x / 37) * Math.cos(y / 23) > 0.2 ? 0.35 : 0;
      for (let c = 0; c < 3; c++, i++) {
        rgb[i] = 0.3 + edge + 0.2 * Math.sin(x / 90 + y / 70 + c) + 0.06 * Math.sin(x * 1.7 + y * (c + 1));
      }
    }
  }
  return rgb;
}

function cut(rgb: Float32Array, width: number, x: number, y: number, across: number, down: number) {
  const part = new Float32Array(across * down * 3);
  for (let row = 0; row < down; row++) {
    const start = ((y + row) * width + x) * 3;
    part.set(rgb.subarray(start, start + across * 3), row * across * 3);
  }
  return part;
}

const largestDifference = (a: Float32Array, b: Float32Array) =>
  a.reduce((most, value, i) => Math.max(most, Math.abs(value - b[i])), 0);

const everything: Params = {
  ...Object.fromEntries(
    Object.entries(defaultProcessParams())
      .filter(([name, value]) => value === 0 && name !== 'lensDistortion')
      .map(([name], i) => [name, 0.15 + 0.05 * (i % 6)]),
  ),
  ...curves({ master: [0, 0.2, 0.5, 0.8, 1] }),
  hslBandSaturation: [0.3, -0.2, 0.4, -0.5, 0.2, 0.6, -0.1, 0.2],
};

describe('sliders', () => {
  const ramp = Float32Array.from({ length: 256 * 3 }, (_, i) => Math.floor(i / 3) / 255);
  const tones = ['exposure', 'contrast', 'highlights', 'shadows', 'whites', 'blacks', 'midtones'] as const;

  test.each(tones)(
    '%s keeps the order of the tones, and grey grey, black and white where they are',
    async (name) => {
      for (const value of [-1, -0.4, 0.4, 1]) {
        // As a column of flat rows, so that no tone is its neighbour's surroundings.
        const graded = await Promise.all(
          [...ramp.filter((_, i) => i % 3 === 0)].map((tone) => grade([tone, tone, tone], { [name]: value })),
        );
        graded.forEach(([r, g, b], i) => {
          expect(Math.abs(r - g) + Math.abs(b - g)).toBeLessThan(1e-5);
          if (i > 0) expect(g).toBeGreaterThan(graded[i - 1][1] - 1e-6);
        });
        expect(graded[0][0]).toBeLessThan(1e-4);
        if (name !== 'exposure') expect(graded[255][0]).toBeCloseTo(1, 4);
      }
    },
  );

  test.each<[string, number[], (value: number) => Params, (colour: number[]) => number]>([
    ['exposure', [0.4, 0.3, 0.25], (exposure) => ({ exposure }), luma],
    ['shadows', [0.2, 0.2, 0.25], (shadows) => ({ shadows }), luma],
    ['highlights', [0.8, 0.8, 0.7], (highlights) => ({ highlights }), luma],
    ['saturation', [0.6, 0.5, 0.4], (value) => ({ saturation: value }), saturation],
    ['vibrance', [0.4, 0.5, 0.6], (vibrance) => ({ vibrance }), saturation],
    ['temperature', [0.5, 0.5, 0.5], (temperature) => ({ temperature }), warmth],
    ['tint', [0.5, 0.5, 0.5], (tint) => ({ tint: -tint }), greenness],
    ['a band of lightness', [0.2, 0.3, 0.7], (value) => ({ hslBandLightness: band(5, value) }), luma],
  ])('%s rises in even steps', async (_, colour, params, measure) => {
    const steps = [-1, -0.75, -0.5, -0.25, 0, 0.25, 0.5, 0.75, 1];
    const values = await Promise.all(steps.map(async (step) => measure(await grade(colour, params(step)))));
    const rises = values.slice(1).map((value, i) => value - values[i]);
    expect(Math.min(...rises)).toBeGreaterThan(0);
    expect(Math.max(...rises) / Math.min(...rises)).toBeLessThan(5);
  });

  test('haze lies evenly over the slider, in the shadows too', async () => {
    for (const tone of [0, 0.1, 0.3, 0.9]) {
      const colour = [tone, tone, tone];
      const [touch, half, full] = await Promise.all(
        [-0.1, -0.5, -1].map(async (dehaze) => luma(await grade(colour, { dehaze })) - tone),
      );
      expect(Math.abs(touch / full - 0.1)).toBeLessThan(0.05);
      expect(Math.abs(half / full - 0.5)).toBeLessThan(0.1);
    }
  });

  test('nothing to do answers the very frame', async () => {
    const idle: Params[] = [
      defaultProcessParams(),
      curves({}),
      { splitShadowHue: 0.4, splitHighlightHue: 0.7, splitBalance: 1 },
      { styleLutIntensity: 1, hslEngine: 0 },
    ];
    for (const params of idle) expect(await processColorGradeBundle(ramp, 256, 1, params)).toBe(ramp);
  });

  test('a curve on one channel leaves the others alone', async () => {
    const graded = await processColorGradeBundle(ramp, 256, 1, curves({ r: [0, 0.25, 0.9, 0.95, 1] }));
    const byte = (value: number) => Math.round(value * 255);
    expect(byte(graded[188 * 3])).toBeGreaterThan(230);
    graded.forEach((value, i) => {
      if (i % 3 > 0) expect(byte(value)).toBe(byte(ramp[i]));
    });
  });

  test('split toning tints the tones it is meant for', async () => {
    const params = { splitShadowHue: 0.6, splitShadowSat: 0.8 };
    const spread = async (tone: number) => {
      const graded = await grade([tone, tone, tone], params);
      return (Math.max(...graded) - Math.min(...graded)) * 255;
    };
    expect(await spread(0)).toBeLessThan(0.5);
    expect(await spread(0.15)).toBeGreaterThan(10);
    expect(await spread(0.85)).toBeLessThan(await spread(0.15));
  });
});

describe('colour', () => {
  test('white balance moves pale and deep colours together', async () => {
    const pale = [0.96, 0.97, 0.98];
    const brown = [0.42, 0.32, 0.22];
    const move = async (colour: number[], axis: typeof warmth, params: Params) =>
      axis(await grade(colour, params)) - axis(colour);

    const warmer = await move(pale, warmth, { temperature: 0.5 });
    expect(warmer).toBeGreaterThan(0.02);
    expect(warmer).toBeGreaterThan(0.4 * (await move(brown, warmth, { temperature: 0.5 })));
    const tints = await Promise.all([0.2, 0.4, 1].map((tint) => move(pale, greenness, { tint })));
    expect(tints[0]).toBeLessThan(0);
    expect(tints[1]).toBeLessThan(tints[0]);
    expect(tints[2]).toBeLessThan(tints[1]);
    expect(tints[1] / tints[2]).toBeGreaterThan(0.25);
    expect(tints[1]).toBeLessThan(0.4 * (await move(brown, greenness, { tint: 0.4 })));
    expect(await move([0.5, 0.5, 0.5], greenness, { tint: 0.4 })).toBeLessThan(-0.01);
    for (const tint of [-0.4, 0.4]) {
      const leaf = await grade([0.16, 0.46, 0.18], { tint });
      expect(leaf.indexOf(Math.max(...leaf))).toBe(1);
    }
  });

  test.each<Params>([
    { temperature: -1 },
    { temperature: 1 },
    { tint: -1 },
    { tint: 1 },
    { temperature: -0.5, tint: 0.5 },
  ])('%o lets no channel of a face fall on its way into a highlight', async (params) => {
    const steps = 64;
    for (const skin of [
      [0.93, 0.76, 0.68],
      [0.75, 0.53, 0.4],
      [0.36, 0.23, 0.17],
    ]) {
      const way = Float32Array.from({ length: (steps + 1) * 3 }, (_, i) => {
        const share = Math.floor(i / 3) / steps;
        return skin[i % 3] * (1 - share) + share;
      });
      const graded = await processColorGradeBundle(way, steps + 1, 1, params);
      const highest = [0, 0, 0];
      graded.forEach((value, i) => {
        highest[i % 3] = Math.max(highest[i % 3], value);
        expect(highest[i % 3] - value).toBeLessThan(1 / 255);
      });
    }
  });

  test('a hue band leaves the other colours alone', async () => {
    const patches = [
      [220, 40, 40],
      [40, 190, 40],
      [40, 40, 220],
    ].map((patch) => patch.map((value) => value / 255));
    const kept = await Promise.all(
      patches.map(
        async (patch) =>
          saturation(await grade(patch, { hslBandSaturation: band(0, -1) })) / saturation(patch),
      ),
    );
    expect(kept[0]).toBeLessThan(0.6);
    expect(kept[1]).toBeGreaterThan(0.85);
    expect(kept[2]).toBeGreaterThan(0.85);
    for (const patch of patches) {
      expect(saturation(await grade(patch, { hslSaturation: -1 }))).toBeLessThan(0.01);
    }
  });

  test('skin keeps its hue while its light changes, and its colour under vibrance and in a lighter band', async () => {
    const skin = [0.8, 0.6, 0.5];
    const hue = (colour: number[]) => {
      const [b, g, r] = colour.map(linearFromSrgb).reverse() as [number, number, number];
      return (g - b) / (r - b);
    };
    for (const name of ['exposure', 'contrast', 'highlights', 'shadows', 'clarity', 'midtones', 'vignette']) {
      for (const value of [-1, 1])
        expect(hue(await grade(skin, { [name]: value }))).toBeCloseTo(hue(skin), 2);
    }
    const sky = [0.5, 0.6, 0.8];
    const gain = async (colour: number[]) =>
      saturation(await grade(colour, { vibrance: 1 })) / saturation(colour);
    expect(await gain(skin)).toBeLessThan(1.25);
    expect(await gain(sky)).toBeGreaterThan((await gain(skin)) + 0.1);

    const dark = [0.36, 0.23, 0.17];
    const lighter = await grade(dark, { hslBandLightness: band(1, 1) });
    expect(luma(lighter)).toBeGreaterThan(1.2 * luma(dark));
    expect(saturation(lighter)).toBeGreaterThan(0.9 * saturation(dark));

    // A flushed cheek, a forehead and a shaded brow.
    const face = [
      [0.87, 0.59, 0.57],
      [0.89, 0.71, 0.62],
      [0.75, 0.63, 0.51],
    ];
    const gains = await Promise.all(face.map(gain));
    expect(Math.max(...gains) - Math.min(...gains)).toBeLessThan(0.1);
  });
});

describe('places', () => {
  const [width, height] = [400, 300];
  const frame = picture(width, height);
  const placed = (x: number, y: number, sourceLongEdge = 6000): FramePlacement => ({
    frameWidth: width,
    frameHeight: height,
    toFrame: { a: 1, b: 0, c: 0, d: 1, e: x, f: y },
    sourceLongEdge,
  });
  let whole: Float32Array;
  beforeAll(async () => {
    whole = await processColorGradeBundle(frame, width, height, everything, { placement: placed(0, 0) });
  });

  test("a hue band prints no blocks of a JPEG's colour on skin", async () => {
    const [width, height] = [96, 32];
    const blocks = Float32Array.from({ length: 3 * width * height }, (_, i) => {
      // Luma is the same everywhere.
      const more = Math.floor(i / 3 / 16) % 2 === 0 ? 0.015 : -0.015;
      return [0.72 + more, 0.52 - 0.2973 * more, 0.42][i % 3];
    });
    for (const value of [-0.7, 0.7]) {
      const graded = await processColorGradeBundle(blocks, width, height, {
        hslBandLightness: band(1, value),
      });
      const light = Array.from({ length: width }, (_, x) => luma([...graded.slice(3 * x, 3 * x + 3)]));
      const steps = light.slice(1).map((after, x) => Math.abs(after - light[x]));
      expect(Math.max(...steps)).toBeLessThan(1 / 255);
    }
  });

  test.each([
    [150, 90],
    [97, 61],
  ])('a tile at (%i, %i) equals its part of the whole frame, 32 pixels in', async (x, y) => {
    const [across, down, margin] = [180, 150, 32];
    const tile = await processColorGradeBundle(
      cut(frame, width, x, y, across, down),
      across,
      down,
      everything,
      { placement: placed(x, y) },
    );
    const inner = [across - 2 * margin, down - 2 * margin] as const;
    const expected = cut(whole, width, x + margin, y + margin, ...inner);
    expect(largestDifference(cut(tile, across, margin, margin, ...inner), expected)).toBeLessThan(1e-4);
  });

  test('detail tools do to a reduced frame what they do to the large one', async () => {
    const halve = (rgb: Float32Array) =>
      Float32Array.from({ length: rgb.length / 4 }, (_, i) => {
        const x = Math.floor(i / 3) % (width / 2);
        const at = (Math.floor(i / 3 / (width / 2)) * 2 * width + 2 * x) * 3 + (i % 3);
        return (rgb[at] + rgb[at + 3] + rgb[at + width * 3] + rgb[at + width * 3 + 3]) / 4;
      });
    const small = halve(frame);
    const mean = (a: Float32Array, b: Float32Array) =>
      a.reduce((sum, value, i) => sum + Math.abs(value - b[i]), 0) / a.length;
    const cases = [{ clarity: 1 }, { highlights: -1, shadows: 1 }, { dehaze: 1 }].flatMap((params) =>
      [3000, 12000].map((longEdge) => ({ params, longEdge })),
    );
    for (const { params, longEdge } of cases) {
      const large = await processColorGradeBundle(frame, width, height, params, {
        placement: placed(0, 0, longEdge),
      });
      // As half of its size, like a preview.
      const placement = {
        frameWidth: width / 2,
        frameHeight: height / 2,
        toFrame: { a: 1, b: 0, c: 0, d: 1, e: 0, f: 0 },
        sourceLongEdge: longEdge / 2,
        fileLongEdge: longEdge,
      };
      const reduced = await processColorGradeBundle(small, width / 2, height / 2, params, { placement });
      expect(mean(reduced, halve(large))).toBeLessThan(0.25 * mean(reduced, small));
    }
  });

  test('the vignette darkens the corners of the frame, and of a tile only what lies near them', async () => {
    const grey = new Float32Array(81 * 81 * 3).fill(0.6);
    const dark = await processColorGradeBundle(grey, 81, 81, { vignette: -1 });
    expect(dark[(40 * 81 + 40) * 3]).toBeCloseTo(0.6, 5);
    expect(dark[0]).toBeLessThan(0.1);

    const vignetted = await processColorGradeBundle(frame, width, height, { vignette: -0.45 });
    const tile = cut(frame, width, 48, 32, 36, 28);
    const part = await processColorGradeBundle(
      tile,
      36,
      28,
      { vignette: -0.45 },
      { placement: placed(48, 32) },
    );
    expect(largestDifference(part, cut(vignetted, width, 48, 32, 36, 28))).toBeLessThan(1e-6);
  });

  test.each([-1, -0.45, 0.6, 1])('without the engine, a vignette of %f is the same', async (vignette) => {
    const engine = await processColorGradeBundle(frame, width, height, { vignette });
    const { rgb } = applyInspectVignette(frame, width, height, vignette);
    expect(largestDifference(rgb, frame)).toBeGreaterThan(0.05);
    expect(largestDifference(rgb, engine)).toBeLessThan(1e-4);
    const tile = cut(frame, width, 300, 10, 100, 40);
    const piece = { frameWidth: width, frameHeight: height, originX: 300, originY: 10 };
    const part = applyInspectVignette(tile, 100, 40, vignette, piece);
    expect(largestDifference(part.rgb, cut(rgb, width, 300, 10, 100, 40))).toBeLessThan(1e-6);
  });

  test('the lens bends straight lines outward, the centre stays, and a piece bends like the whole', async () => {
    expect(await distortLens(frame, width, height, 0)).toBe(frame);

    // A bright line above the centre: in the barrel form its ends come down towards the middle.
    const lined = new Float32Array(101 * 101 * 3);
    lined.fill(1, 20 * 101 * 3, 21 * 101 * 3);
    lined.fill(1, (50 * 101 + 50) * 3, (50 * 101 + 51) * 3);
    const heightOf = (rgb: Float32Array, x: number) => {
      const column = Array.from({ length: 50 }, (_, y) => rgb[(y * 101 + x) * 3]);
      return column.indexOf(Math.max(...column));
    };
    for (const strength of [-1, 1]) {
      const bent = await distortLens(lined, 101, 101, strength);
      expect(Math.sign(heightOf(bent, 5) - heightOf(bent, 50))).toBe(strength);
      expect(bent[(50 * 101 + 50) * 3]).toBeCloseTo(1, 5);
    }

    const bent = await distortLens(frame, width, height, 0.35);
    const [x, y, across, down, margin] = [100, 80, 120, 100, 12];
    const piece = await distortLens(cut(frame, width, x, y, across, down), across, down, 0.35, {
      placement: placed(x, y),
    });
    const inner = [across - 2 * margin, down - 2 * margin] as const;
    const expected = cut(bent, width, x + margin, y + margin, ...inner);
    expect(largestDifference(cut(piece, across, margin, margin, ...inner), expected)).toBeLessThan(1e-5);
  });
});

test.each([1280, 6000])(
  'sharpening and denoising change the detail and noise of a file of %i, not the picture',
  async (sourceLongEdge) => {
    const [width, height] = [200, 120];
    const placement = {
      frameWidth: width,
      frameHeight: height,
      toFrame: { a: 1, b: 0, c: 0, d: 1, e: 0, f: 0 },
      sourceLongEdge,
    };
    let seed = 1;
    const random = () => ((seed = (seed * 48271) % 2147483647) / 2147483647 - 0.5) * 2;
    const clean = Float32Array.from({ length: width * height * 3 }, (_, i) =>
      Math.floor(i / 3) % width < 100 ? 0.3 : 0.6,
    );
    const noisy = clean.map((value) => value + 0.06 * random());
    const error = (rgb: Float32Array) =>
      Math.sqrt(rgb.reduce((sum, value, i) => sum + (value - clean[i]) ** 2, 0) / rgb.length);
    const run = (rgb: Float32Array, params: Params) =>
      processColorGradeBundle(rgb, width, height, params, { placement });

    expect(error(await run(noisy, { denoise: 0.5 }))).toBeLessThan(0.5 * error(noisy));
    expect(error(await run(clean, { denoise: 1 }))).toBeLessThan(0.01);

    const soft = Float32Array.from({ length: width * height * 3 }, (_, i) => {
      const x = (Math.floor(i / 3) % width) - 100;
      return 0.45 + 0.15 * Math.tanh(x / 2);
    });
    const sharp = await run(soft, { sharpen: 1 });
    const slope = (rgb: Float32Array) => rgb[(60 * width + 101) * 3] - rgb[(60 * width + 99) * 3];
    expect(slope(sharp)).toBeGreaterThan(1.2 * slope(soft));
    expect(Math.max(...sharp) - 0.6).toBeLessThan(0.05);
  },
);

test('strong noise reduction clears a sensor’s spots of colour, and leaves small things theirs', async () => {
  const [width, height] = [240, 160];
  let seed = 1;
  // Red and blue are seen at every other pixel of every other row, and guessed between.
  const seen = Float32Array.from(
    { length: width * height * 3 },
    () => ((seed = (seed * 48271) % 2147483647) / 2147483647 - 0.5) * 0.3,
  );
  const noise = (x: number, y: number, c: number) => {
    const at = (across: number, down: number) => seen[3 * ((down >> 1) * width + (across >> 1)) + c];
    return c === 1 ? 0 : (at(x, y) + at(x + 1, y) + at(x, y + 1) + at(x + 1, y + 1)) / 4;
  };
  const photo = Float32Array.from({ length: width * height * 3 }, (_, i) => {
    const [x, y, c] = [Math.floor(i / 3) % width, Math.floor(i / 3 / width), i % 3];
    return (x % 40 >= 20 && x % 40 < 24 ? [0.7, 0.2, 0.2][c] : 0.3) + noise(x, y, c);
  });
  const cleaned = await processColorGradeBundle(photo, width, height, { denoise: 1 });
  const redness = (from: number, to: number) =>
    Array.from({ length: width * height }, (_, i) => i)
      .filter((i) => (i % width) % 40 >= from && (i % width) % 40 < to)
      .map((i) => cleaned[3 * i] - cleaned[3 * i + 1]);
  const meanOf = (values: number[]) => values.reduce((sum, value) => sum + value) / values.length;
  expect(Math.sqrt(meanOf(redness(0, 8).map((red) => red ** 2)))).toBeLessThan(0.014);
  expect(meanOf(redness(21, 23))).toBeGreaterThan(0.38);
});

test('a sharpened edge keeps its dark side dark, whatever else the edit does, and its bright side coloured', async () => {
  const [width, height] = [64, 16];
  const edge = Float32Array.from({ length: width * height * 3 }, (_, i) =>
    Math.floor(i / 3) % width < 32 ? 0.02 : 0.7,
  );
  const placement = {
    frameWidth: width,
    frameHeight: height,
    toFrame: { a: 1, b: 0, c: 0, d: 1, e: 0, f: 0 },
    sourceLongEdge: 6000,
  };
  const sliders = Object.entries(defaultProcessParams()).filter(
    ([name, value]) => value === 0 && !['lensDistortion', 'sharpen', 'vignette'].includes(name),
  );
  for (const [name] of sliders) {
    for (const value of [-0.5, 0.5]) {
      const [plain, sharpened] = await Promise.all(
        [0, 1].map((sharpen) =>
          processColorGradeBundle(edge, width, height, { [name]: value, sharpen }, { placement }),
        ),
      );
      const nextToEdge = (8 * width + 31) * 3;
      expect(sharpened[nextToEdge], `${name} ${value}`).toBeLessThanOrEqual(plain[nextToEdge] + 1e-3);
    }
  }

  const lamp = edge.map((value, i) => (value < 0.5 ? value : [1, 0.9, 0.25][i % 3]));
  const sharpened = await processColorGradeBundle(lamp, width, height, { sharpen: 1 }, { placement });
  expect(sharpened[(8 * width + 32) * 3 + 2]).toBeLessThan(0.3);
});
