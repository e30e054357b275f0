import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { quantizeSrgbF32ToRgba8 } from '#shared/quantize-srgb-rgba';

let folder: string;
let host: typeof import('./quantize-rgba-worker-host');
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'pellux-worker-'));
  vi.resetModules();
  host = await import('./quantize-rgba-worker-host');
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

/** Answers the first frames with white ones, then does what the text says. */
function useWorker(answers: number, then: string, givesBack = true) {
  const path = join(folder, 'worker.cjs');
  writeFileSync(
    path,
    `const { parentPort } = require('node:worker_threads');
    let left = ${answers};
    parentPort.on('message', ({ id, rgb, width, height }) => {
      if (left-- <= 0) { ${then} }
      const rgba = new Uint8Array(width * height * 4).fill(255).buffer;
      parentPort.postMessage({ id, ok: true, rgba${givesBack ? ', rgb' : ''} }, [rgba]);
    });`,
  );
  vi.stubEnv('PELLUX_RGBA_WORKER', '1');
  vi.stubEnv('PELLUX_RGBA_WORKER_PATH', path);
}

const frame = () => Float32Array.from({ length: 6 * 4 * 3 }, (_, index) => index / 70);
const expected = quantizeSrgbF32ToRgba8(frame(), 6, 4);
const white = new Uint8ClampedArray(6 * 4 * 4).fill(255);

test('the engine makes the same bytes, at every edge between two of them', async () => {
  const [width, height] = [256, 13];
  const edges = Float32Array.from({ length: width * height * 3 }, (_, index) => {
    const edge = Math.fround((Math.floor(index / 39) - 0.5) / 255);
    return edge + ((index % 39) - 19) * 2 ** -26;
  });
  edges.set([NaN, Infinity, -Infinity, -0.1, 1.2, 0.5]);
  const made = await host.quantizeSrgbToRgba8OffMain(edges, width, height);
  expect(made).toEqual(quantizeSrgbF32ToRgba8(edges, width, height));
  expect([host.lastRgbaQuantizeRanOffMain(), edges.length]).toEqual([true, width * height * 3]);
});

test('the worker answers, and only a frame given away is lost to the caller', async () => {
  useWorker(9, '');
  const kept = frame();
  const view = new Float32Array(frame().buffer, 0, 3);
  expect(await host.quantizeSrgbToRgba8OffMain(kept, 6, 4)).toEqual(white);
  expect([host.lastRgbaQuantizeRanOffMain(), kept]).toEqual([true, frame()]);
  await host.quantizeSrgbToRgba8OffMain(view, 1, 1, { transferInput: true });
  expect(view.length).toBe(3);
  await host.quantizeSrgbToRgba8OffMain(kept, 6, 4, { transferInput: true });
  expect(kept.length).toBe(0);
});

test.each([
  ['answers a failure', `return parentPort.postMessage({ id, ok: false, error: 'no', rgb }, [rgb]);`],
  ['dies', 'process.exit(1);'],
  ['throws', `throw new Error('no');`],
])('a worker that %s changes no pixel', async (_, then) => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  useWorker(0, then);
  const results = [true, false].map((transferInput) =>
    host.quantizeSrgbToRgba8OffMain(frame(), 6, 4, { transferInput }),
  );
  expect(await Promise.all(results)).toEqual([expected, expected]);
  expect(host.lastRgbaQuantizeRanOffMain()).toBe(false);
});

test('a worker that keeps its input gets copies, so that it may fail at any frame', async () => {
  useWorker(2, `return parentPort.postMessage({ id, ok: false, error: 'no' });`, false);
  const convert = () => host.quantizeSrgbToRgba8OffMain(frame(), 6, 4, { transferInput: true });
  expect([await convert(), await convert(), await convert()]).toEqual([white, white, expected]);
});

test('a frame that went down with its worker is a failure, never a black picture', async () => {
  useWorker(1, 'process.exit(1);');
  await host.quantizeSrgbToRgba8OffMain(frame(), 6, 4);
  const lost = host.quantizeSrgbToRgba8OffMain(frame(), 6, 4, { transferInput: true });
  await expect(lost).rejects.toThrow('lost');
});
