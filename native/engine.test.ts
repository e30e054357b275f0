import { execFileSync } from 'node:child_process';
import { copyFile, mkdir, mkdtemp, rm } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { packedLength, unpackFrame } from '#shared/packed-frame';
import { unpackPixels } from '#shared/packed-pixels';
import { COLOR_SLIDER_KEYS } from '#shared/process-params';
import {
  defaultProcessParams,
  distortLens,
  framePicture,
  hasLensfun,
  hasLibRaw,
  heifSize,
  lensfunDetail,
  packFrame,
  packPixels,
  processColorGradeBundle,
  quantizeRgba,
  readHeif,
  readRawPreview,
} from '#pellux-native';
import { writeDng } from '../tests/support/dng';

const WIDTH = 1100;
const HEIGHT = 37;

/** Every channel runs through its whole range, over rows that end in the middle of a vector. */
function colourful() {
  return Float32Array.from({ length: WIDTH * HEIGHT * 3 }, (_, i) => ((i * 7919) % 1009) / 1008);
}

/** Vitest takes seconds for so many numbers. */
const isSame = (a: Float32Array, b: Float32Array) =>
  a.length === b.length && a.every((value, i) => value === b[i]);

async function expose(colour: number[], exposure: number) {
  return [...(await processColorGradeBundle(Float32Array.from(colour), colour.length / 3, 1, { exposure }))];
}

const linear = (v: number) => (v <= 0.04045 ? v / 12.92 : ((v + 0.055) / 1.055) ** 2.4);

/** Where the middle channel lies between the other two, in linear light. */
function hue(colour: number[]) {
  const [low, middle, high] = colour.map(linear).sort((a, b) => a - b);
  return (middle - low) / (high - low);
}

/** Runs a module in a Node of its own and answers what it printed; it fails unless the module ends cleanly. */
function runNode(code: string, env = {}) {
  return execFileSync(process.execPath, ['--input-type=module', '--eval', code], {
    env: { ...process.env, ...env },
    encoding: 'utf8',
  }).trim();
}

test('what is asked for at once is what the promise answers', async () => {
  const rgb = colourful();
  const bent = distortLens(rgb, WIDTH, HEIGHT, 0.5, { atOnce: true });
  expect(bent).toBeInstanceOf(Float32Array);
  expect(isSame(bent, await distortLens(rgb, WIDTH, HEIGHT, 0.5))).toBe(true);
});

test('photos of every kind open below long folder names, in any language', async () => {
  const root = await mkdtemp(join(tmpdir(), 'pellux-engine-'));
  const folder = join(root, ...Array<string>(4).fill('婚礼'.repeat(35)));
  await mkdir(folder, { recursive: true });
  const [heic, raw] = ['a.heic', 'a.dng'].map((name) => join(folder, name));
  await copyFile('tests/fixtures/turned-p3.heic', heic);
  await writeDng(raw, { width: 64, height: 48, rgb: new Uint8Array(64 * 48 * 3) });
  expect((await heifSize(heic)).width).toBeGreaterThan(1);
  expect((await readHeif(heic)).length).toBeGreaterThan(1000);
  expect((await readRawPreview(raw)).facts).toBeDefined();
  await rm(root, { recursive: true });
});

test('a packed picture comes back as it was', async () => {
  for (const [width, height] of [
    [1, 1],
    [15, 3],
    [16, 2],
    [1100, 95],
  ]) {
    // Flat, soft and wild parts, so that groups need any number of bits.
    const rgba = Uint8ClampedArray.from({ length: 4 * width * height }, (_, i) =>
      i % 4 === 3 ? 255 : 128 + (((i * 7919) % 256) - 128) * ((i >> 8) % 9 ? 1 / 2 ** ((i >> 8) % 9) : 0),
    );
    const rgb = new Uint8Array(rgba.filter((_, i) => i % 4 !== 3));
    for (const pixels of [rgba, rgb]) {
      const packed = await packPixels(pixels, width, height);
      const back = unpackPixels(packed, width, height, new Uint8ClampedArray(rgba.length));
      expect(Buffer.from(back.buffer).equals(Buffer.from(rgba.buffer))).toBe(true);
    }
  }
});

test('a packed frame comes back with its greys exact, its colours to three steps and its edges in place', () => {
  const through = (rgba: Uint8ClampedArray, width: number, height: number) => {
    const packed = packFrame(rgba, width, height, new Uint8Array(packedLength(width, height)));
    return unpackFrame(packed, width, height, new Uint8ClampedArray(rgba.length));
  };
  for (const [width, height] of [
    [16, 16],
    [17, 15],
    [33, 67],
    [1, 1],
  ] as const) {
    const greys = Uint8ClampedArray.from({ length: width * height * 4 }, (_, index) =>
      index % 4 === 3 ? 255 : (index >> 2) % 256,
    );
    expect(through(greys, width, height)).toEqual(greys);
  }

  const steps = [0, 64, 128, 192, 255];
  for (const color of steps.flatMap((r) => steps.flatMap((g) => steps.map((b) => [r, g, b, 255])))) {
    const flat = Uint8ClampedArray.from({ length: 3 * 3 * 4 }, (_, index) => color[index % 4]);
    const off = through(flat, 3, 3).map((value, index) => Math.abs(value - flat[index]));
    expect(Math.max(...off), `${color}`).toBeLessThanOrEqual(3);
  }
});

describe('parameters', () => {
  test('the default record is new each time and grades as identity', async () => {
    const params = defaultProcessParams();
    params.exposure = 1;
    (params.hslBandHue as number[])[0] = 1;
    expect(defaultProcessParams()).toMatchObject({
      ...Object.fromEntries(COLOR_SLIDER_KEYS.map((key) => [key, 0])),
      hslBandHue: Array(8).fill(0),
      toneCurves: { enabled: false, master: [0, 0.25, 0.5, 0.75, 1] },
      styleLutPath: null,
    });

    const rgb = colourful();
    expect(await processColorGradeBundle(rgb, WIDTH, HEIGHT, defaultProcessParams())).toBe(rgb);
    expect(await processColorGradeBundle(rgb, WIDTH, HEIGHT, { exposure: NaN })).toBe(rgb);
  });

  test('a frame of the wrong size or a broken placement is refused', async () => {
    await expect(processColorGradeBundle(new Float32Array(11), 2, 2, { exposure: 1 })).rejects.toThrow(
      TypeError,
    );
    const placement = { frameWidth: 2, frameHeight: 2, toFrame: { a: 1, b: 0, c: 0, d: 1, e: NaN, f: 0 } };
    const grade = processColorGradeBundle(new Float32Array(12), 2, 2, { exposure: 1 }, { placement });
    await expect(grade).rejects.toThrow('e is no number');
  });

  test('the libraries are there, with the lens profiles', async () => {
    expect([hasLibRaw(), hasLensfun()]).toEqual([true, true]);
    expect(await lensfunDetail()).toMatch(/^[1-9]\d* lenses$/);
  });
});

describe('exposure', () => {
  const greys = Array.from({ length: 256 }, (_, i) => i / 255);
  const ramp = greys.flatMap((v) => [v, v, v]);
  const sliders = [-1, -0.5, -0.04, 0, 0.04, 0.5, 1];

  test('brightens evenly, keeps the order of the tones and clips none', async () => {
    const ramps = await Promise.all(sliders.map((value) => expose(ramp, value)));
    for (const graded of ramps) {
      const tones = graded.filter((_, i) => i % 3 === 0);
      expect(tones[0]).toBe(0);
      expect(tones.every((tone, i) => i === 0 || tone > tones[i - 1])).toBe(true);
      expect(tones[255]).toBeLessThanOrEqual(1);
    }
    for (let i = 3; i < 255 * 3; i += 3) {
      const tone = ramps.map((graded) => graded[i]);
      expect(tone).toEqual([...tone].sort((a, b) => a - b));
    }
    const stops = ramps.map((graded) => Math.log2(linear(graded[60 * 3]) / linear(60 / 255)));
    expect(stops[5]).toBeCloseTo(-stops[1], 1);
    expect(stops[6]).toBeCloseTo(2 * stops[5], 1);
  });

  test.each([
    ['skin', [0.8, 0.6, 0.5]],
    ['pale skin in the light', [0.98, 0.9, 0.85]],
    ['a red lamp', [0.95, 0.3, 0.06]],
    ['sky', [0.4, 0.6, 0.95]],
  ])('keeps the hue of %s', async (_, colour) => {
    for (const value of sliders) expect(hue(await expose(colour, value))).toBeCloseTo(hue(colour), 3);
  });
});

describe('the engine', () => {
  test('a value that is no number does not end the process', async () => {
    const rgb = colourful().fill(NaN, 300, 303);
    const graded = await processColorGradeBundle(rgb, WIDTH, HEIGHT, { globalHue: 0.3 });
    expect(graded.every((value) => value >= 0 && value <= 1)).toBe(true);
  });

  test('a photo as decoded becomes the very bytes that it becomes by way of frames', async () => {
    const size = [WIDTH, HEIGHT] as const;
    const bytes = Uint8Array.from(colourful(), (value) => Math.round(255 * value));
    const deep = Uint16Array.from(colourful(), (value) => Math.round(65_535 * value));
    for (const samples of [bytes, deep]) {
      for (const params of [
        { exposure: 0.3 },
        { clarity: 0.4, sharpen: 0.5, hslBandHue: Array(8).fill(0.2) },
        {},
      ]) {
        const frame = await processColorGradeBundle(await framePicture(samples, ...size), ...size, params);
        const expected = await quantizeRgba(frame, new Uint8ClampedArray(4 * WIDTH * HEIGHT));
        const into = new Uint8ClampedArray(4 * WIDTH * HEIGHT);
        expect(await processColorGradeBundle(samples, ...size, params, { into })).toBe(into);
        expect(Buffer.from(into).equals(Buffer.from(expected))).toBe(true);
        expect(isSame(await processColorGradeBundle(samples, ...size, params), frame)).toBe(true);
      }
    }
  });

  test('reads a view in place, writes only elsewhere, and gives the same on any processor and thread count', async () => {
    const memory = new Float32Array(WIDTH * HEIGHT * 3 + 5);
    const rgb = memory.subarray(5);
    rgb.set(colourful());
    const graded = await processColorGradeBundle(rgb, WIDTH, HEIGHT, { exposure: 0.3 });
    expect(isSame(rgb, colourful())).toBe(true);

    const into = new Float32Array(rgb.length);
    expect(await processColorGradeBundle(rgb, WIDTH, HEIGHT, { exposure: 0.3 }, { into })).toBe(into);
    expect(isSame(into, graded)).toBe(true);
    const inPlace = processColorGradeBundle(rgb, WIDTH, HEIGHT, { exposure: 0.3 }, { into: rgb });
    await expect(inPlace).rejects.toThrow(TypeError);

    const baseline = createRequire(import.meta.url)('./build/Release/pellux_native.node');
    const plain: Float32Array = await baseline.processColorGradeBundle(rgb, WIDTH, HEIGHT, { exposure: 0.3 });
    expect(Math.max(...plain.map((value, i) => Math.abs(value - graded[i])))).toBeLessThan(2e-6);

    const digest = `
      import { createHash } from 'node:crypto';
      import { processColorGradeBundle } from '#pellux-native';
      const rgb = Float32Array.from({ length: 1100 * 700 * 3 }, (_, i) => (i % 1009) / 1008);
      const graded = await processColorGradeBundle(rgb, 1100, 700, { exposure: 0.3 });
      console.log(createHash('sha256').update(graded).digest('hex'));`;
    expect(runNode(digest, { PELLUX_CORE_THREADS: '1' })).toBe(runNode(digest, { PELLUX_CORE_THREADS: '7' }));
  });

  test('lets a small frame overtake large ones, even on a single thread', () => {
    const largeOnesBefore = runNode(
      `import { processColorGradeBundle } from '#pellux-native';
      const large = new Float32Array(2000 * 1500 * 3);
      let done = 0;
      for (let i = 0; i < 8; i++) {
        void processColorGradeBundle(large, 2000, 1500, { exposure: 0.2 }).then(() => done++);
      }
      await processColorGradeBundle(new Float32Array(64 * 48 * 3), 64, 48, { exposure: 0.2 });
      console.log(done);
      process.exit();`,
      { PELLUX_CORE_THREADS: '1' },
    );
    expect(Number(largeOnesBefore)).toBeLessThan(4);
  });

  test('ends early when its signal is aborted', async () => {
    const rgb = new Float32Array(3000 * 2000 * 3);
    const abort = new AbortController();
    const grade = () => processColorGradeBundle(rgb, 3000, 2000, { exposure: 0.2 }, { signal: abort.signal });
    const running = grade();
    abort.abort();
    await expect(running).rejects.toMatchObject({ name: 'AbortError' });
    await expect(grade()).rejects.toMatchObject({ name: 'AbortError' });
  });

  test('lets its threads and its process end while it works, with the codec library beside it', () => {
    const worker = `
      import { parentPort, workerData } from 'node:worker_threads';
      for (const name of workerData) await import(name);
      const { default: sharp } = await import('sharp');
      const { lensfunDetail, processColorGradeBundle } = await import('#pellux-native');
      await sharp({ create: { width: 8, height: 8, channels: 3, background: 'red' } }).jpeg().toBuffer();
      await lensfunDetail();
      const rgb = new Float32Array(2000 * 1500 * 3);
      for (;;) {
        const grades = [0.1, 0.2, 0.3].map((exposure) => processColorGradeBundle(rgb, 2000, 1500, { exposure }));
        parentPort.postMessage('working');
        await Promise.all(grades);
      }`;
    const ended = runNode(`
      import { once } from 'node:events';
      import { Worker } from 'node:worker_threads';
      const orders = [['sharp', '#pellux-native'], ['#pellux-native', 'sharp']];
      await Promise.all(orders.map(async (workerData) => {
        const worker = new Worker(${JSON.stringify(worker)}, { eval: true, workerData });
        await once(worker, 'message');
        await worker.terminate();
      }));
      const { processColorGradeBundle } = await import('#pellux-native');
      void processColorGradeBundle(new Float32Array(3000 * 2000 * 3), 3000, 2000, { exposure: 0.2 });
      console.log('ended');
      process.exit();`);
    expect(ended).toBe('ended');
  });
});
