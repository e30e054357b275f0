import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import {
  cancelSkyMatteInFlight,
  computeSkyMatteIsolated,
  shutdownSkyMattingHost,
  SKY_MATTING_CANCELLED,
} from './sky-matting-process-host';

const folder = mkdtempSync(join(tmpdir(), 'pellux-sky-'));
const starts = join(folder, 'starts');
/** Does what the model's name says, one request after the other. */
const WORKER = `
import { appendFileSync, existsSync } from 'node:fs';
appendFileSync(${JSON.stringify(starts)}, '.');
let last = Promise.resolve();
process.on('disconnect', () => process.exit());
process.on('message', ({ id, onnxPath, width, height, rgb }) => {
  last = last.then(async () => {
    if (onnxPath === 'crash') process.exit(133);
    if (onnxPath.startsWith('crash once') && !existsSync(onnxPath.slice(11))) {
      appendFileSync(onnxPath.slice(11), '');
      process.exit(137);
    }
    if (onnxPath === 'hang') await new Promise(() => {});
    while (onnxPath.startsWith('held') && !existsSync(onnxPath.slice(5))) await new Promise(setImmediate);
    if (onnxPath === 'slow') await new Promise((resolve) => setTimeout(resolve, 300));
    if (onnxPath === 'fail') return process.send({ id, ok: false, error: 'computeSkyMatte: boom' });
    const floats = new Float32Array(Uint8Array.from(rgb).buffer);
    const data = new Uint8Array(new Float32Array(width * height).fill(floats[0]).buffer);
    process.send({ id: 999999, ok: true, width, height, data });
    process.send({ id, ok: true, width, height, data });
  });
});
`;
beforeAll(() => {
  const program = join(folder, 'worker.mjs');
  writeFileSync(program, WORKER);
  vi.stubEnv('PELLUX_SKY_WORKER_PATH', program);
});
afterEach(() => writeFileSync(starts, ''));
afterAll(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

const ask = (model: string, signal?: AbortSignal) =>
  computeSkyMatteIsolated(model, new Float32Array(4 * 2 * 3).fill(0.5), 4, 2, signal);
const matte = { data: new Float32Array(8).fill(0.5), width: 4, height: 2 };
const started = () => readFileSync(starts, 'utf8').length;

test('one process serves all, and a failure costs only its own request', async () => {
  const [first, failed, second] = await Promise.allSettled([ask('sky'), ask('fail'), ask('sky')]);
  expect([first, second]).toEqual(Array(2).fill({ status: 'fulfilled', value: matte }));
  expect(String((failed as PromiseRejectedResult).reason)).toContain('computeSkyMatte: boom');
  expect(started()).toBe(1);
});

test('a request that lost its process has a new one, and fails with that', async () => {
  const answers = Promise.all([ask(`crash once ${join(folder, 'crashed')}`), ask('sky')]);
  expect(await answers).toEqual([matte, matte]);
  await expect(ask('crash')).rejects.toThrow('exited unexpectedly');
  expect(await ask('sky')).toEqual(matte);
});

test('the time of a request begins with its own work; whoever waited behind a hung one is served', async () => {
  vi.stubEnv('PELLUX_SKY_MATTING_TIMEOUT_MS', '1500');
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const released = [1, 2, 3].map((number) => join(folder, `released-${number}`));
  const answers = released.map((file) => ask(`held ${file}`));
  const hung = expect(ask('hang')).rejects.toThrow('timed out');
  const behind = ask('sky');
  for (const [index, file] of released.entries()) {
    vi.advanceTimersByTime(1400);
    writeFileSync(file, '');
    expect(await answers[index]).toEqual(matte);
  }
  vi.advanceTimersByTime(1500);
  await hung;
  expect(await behind).toEqual(matte);
  vi.useRealTimers();
  vi.stubEnv('PELLUX_SKY_MATTING_TIMEOUT_MS', '');
});

test('the process ends once nobody waits for what it does', async () => {
  await ask('sky');
  const [one, other] = [new AbortController(), new AbortController()];
  const left = expect(ask('slow', one.signal)).rejects.toThrow('left');
  const kept = ask('slow', other.signal);
  one.abort(new Error('left'));
  await left;
  expect(await kept).toEqual(matte);
  expect(started()).toBe(0);

  const hung = expect(ask('hang', other.signal)).rejects.toThrow('left too');
  other.abort(new Error('left too'));
  await hung;
  expect(await ask('sky')).toEqual(matte);
  expect(started()).toBe(1);
});

test('a cancel ends only a process at work, and a shutdown any', async () => {
  shutdownSkyMattingHost();
  await ask('sky');
  cancelSkyMatteInFlight();
  expect(await ask('sky')).toEqual(matte);
  expect(started()).toBe(1);

  const hung = [ask('hang'), ask('sky')].map((answer) =>
    expect(answer).rejects.toThrow(SKY_MATTING_CANCELLED),
  );
  cancelSkyMatteInFlight();
  await Promise.all(hung);
  expect(await ask('sky')).toEqual(matte);
  expect(started()).toBe(2);

  shutdownSkyMattingHost();
  expect(await ask('sky')).toEqual(matte);
  expect(started()).toBe(3);
});
