import { execFile } from 'node:child_process';
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { blueIsSky, modelOf, tensor } from '../tests/support/sky-model';
import { getOrt } from '../src/main/editor/onnx-runtime-loader';
import { run as evaluate } from './evaluate-sky-matte';
import { describeExit, run as probe } from './probe-sky-matting-crash';
import { run as smoke } from './smoke-sky-utility';

const run = promisify(execFile);
let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'pellux-sky-'));
});
afterAll(() => rm(folder, { recursive: true }));

const ints = (name: string, values: number[]) => ({ name, type: 7, ints: values });

/** The five stages of the maker's model, one after the other, with nothing between them. */
function pools(): Uint8Array {
  const sides = [1280, 640, 320, 160, 80];
  const node = sides.flatMap((_, i) => {
    const prefix = `/refine_model/down${i + 1}/maxpool_with_argmax`;
    const from = i === 0 ? 'x' : `values${i}`;
    const pool = (name: string, size: number, output: string[]) => ({
      name: `${prefix}/${name}`,
      opType: 'MaxPool',
      input: [from],
      output,
      attribute: [ints('kernel_shape', [size, size]), ints('strides', [size, size])],
    });
    return [
      pool('MaxPool', 2, [`values${i + 1}`, `flat${i}`]),
      pool('MaxPool_1', 1, [`same${i}`, `all${i}`]),
      {
        name: `${prefix}/Slice`,
        opType: 'Slice',
        input: [`all${i}`, 'start', 'end', 'axes'],
        output: [`first${i}`],
      },
      {
        name: `${prefix}/Sub`,
        opType: 'Sub',
        input: [`flat${i}`, `first${i}`],
        output: [`places${i + 1}`],
      },
    ];
  });
  const constant = (name: string, values: number[]) => ({ name, dataType: 7, dims: [2], int64Data: values });
  const graph = {
    name: 'pools',
    node,
    initializer: [constant('start', [0, 0]), constant('end', [1, 1]), constant('axes', [2, 3])],
    input: [tensor('x', 1, 1280)],
    output: [tensor('values5', 1, 40), ...sides.map((side, i) => tensor(`places${i + 1}`, 7, side / 2))],
  };
  return modelOf(graph);
}

test('the rewritten sky model finds the same values in the same places', async () => {
  const [from, to] = ['maker.onnx', 'safe.onnx'].map((name) => join(folder, name));
  await writeFile(from, pools());
  const { stdout } = await run(process.execPath, ['scripts/rewrite-sky-matting-safe.mjs', from, to]);
  expect(stdout).toMatch(/^wrote .*safe\.onnx \(\d+\.\d MiB\)\n$/);
  expect(await readFile(to, 'latin1')).not.toContain('MaxPool');

  // Few different values: many of the largest are there twice.
  const { InferenceSession, Tensor } = getOrt();
  const data = Float32Array.from({ length: 2 * 1280 * 1280 }, (_, i) => ((i * 7919) % 104729) % 11);
  const x = new Tensor(data, [1, 2, 1280, 1280]);
  const [before, after] = await Promise.all(
    [from, to].map(async (path) => (await InferenceSession.create(path)).run({ x })),
  );
  for (const name of Object.keys(before)) {
    const [a, b] = [before, after].map((answer) => Buffer.from((answer[name].data as Float32Array).buffer));
    expect(a.equals(b), name).toBe(true);
  }
  await expect(run(process.execPath, ['scripts/rewrite-sky-matting-safe.mjs', to, from])).rejects.toThrow(
    'no node',
  );
});

test('the sky tools say whether the model runs here, and show what it sees', async () => {
  const print = vi.spyOn(console, 'log').mockReturnValue();
  const warn = vi.spyOn(console, 'error').mockReturnValue();
  vi.stubEnv('PELLUX_MODELS_DIR', folder);
  const model = join(folder, 'sky-matting/sky_matting_safe.onnx');
  const status = () => {
    const { exitCode } = process;
    process.exitCode = undefined;
    return exitCode;
  };
  try {
    await smoke();
    expect([status(), warn.mock.lastCall![0]]).toEqual([1, expect.stringContaining('sky_matting_safe.onnx')]);
    await probe('--model', model);
    expect(status()).toBe(2);

    await mkdir(dirname(model));
    await writeFile(model, blueIsSky());
    await smoke();
    expect([status(), print.mock.lastCall]).toEqual([0, ['UTILITY_SKY_OK', true, 320, 240, 307200]]);
    const report = join(folder, 'report.json');
    await probe('--model', model, '--json', report);
    expect(status()).toBe(0);
    const { results } = JSON.parse(await readFile(report, 'utf8'));
    expect(results[1]).toMatchObject({ case: 'cpu-safe', verdict: 'OK', metrics: { count: 1280 * 1280 } });

    const photo = join(folder, 'photo.png');
    const background = '#5090e0';
    await sharp({ create: { width: 90, height: 60, channels: 3, background } }).toFile(photo);
    await evaluate(photo, join(folder, 'shown/here'));
    expect(JSON.parse(print.mock.lastCall![0])).toMatchObject({ imageSize: [90, 60], matteSize: [90, 60] });
    const { channels, width } = await sharp(join(folder, 'shown/here/alpha.png')).metadata();
    expect([channels, width]).toEqual([1, 90]);
  } finally {
    vi.unstubAllEnvs();
    vi.restoreAllMocks();
  }
});

test.each([
  [0, null, 'OK', 'exit 0'],
  [3, null, 'FAIL', 'exit 3'],
  [null, 'SIGILL', 'CRASH', 'killed by SIGILL'],
  [-1073741819, null, 'CRASH', 'EXCEPTION_ACCESS_VIOLATION (0xc0000005)'],
  [0xc0000409, null, 'CRASH', 'STATUS_STACK_BUFFER_OVERRUN (0xc0000409)'],
])('a case that ends with %s and %s is told as %s', (status, signal, verdict, detail) => {
  expect(describeExit(status, signal)).toEqual({ verdict, detail });
});
