import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { FACE_RESHAPE_DEFAULTS } from '#shared/process-params';
import { faceMesh } from '../../../tests/support/face-mesh';
import { getLastFaceReshapePerfReport } from './face-reshape';
import {
  applyFaceReshapeOffMain,
  lastFaceReshapeRanOffMain,
  resetFaceReshapePlanCacheOffMain,
} from './face-reshape-worker-host';

const PHOTO = { width: 60, height: 50 };
const face = faceMesh(PHOTO, { x: 30, y: 25, width: 20 });
const rgb = new Float32Array(3 * 60 * 50).fill(0.5);
const reshape = (slimFace: number) =>
  applyFaceReshapeOffMain(rgb, 60, 50, [face], { ...FACE_RESHAPE_DEFAULTS, slimFace });

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'reshape-'));
});
afterAll(() => rm(folder, { recursive: true }));
afterEach(() => vi.unstubAllEnvs());

/** Answers frames filled with the call's number; the first thread dies with two calls waiting. */
const PROGRAM = `
import { existsSync, writeFileSync } from 'node:fs';
import { parentPort } from 'node:worker_threads';
const mark = new URL('died', import.meta.url);
let asked = 0;
let cacheHit = true;
parentPort.on('message', ({ type, id, rgb, params }) => {
  if (type) return void (cacheHit = false);
  if (!existsSync(mark)) {
    if (++asked === 2) { writeFileSync(mark, ''); process.exit(); }
    return;
  }
  const answer = { id, ok: true, perf: { lod: 'preview', grid: 86, prepareMs: 12, applyMs: 34, cacheHit } };
  if (params.slimFace === 0.9) return parentPort.postMessage({ ...answer, identity: true });
  new Float32Array(rgb).fill(params.slimFace);
  parentPort.postMessage({ ...answer, identity: false, rgb }, [rgb]);
});`;

test('calls that wait for a thread that dies are answered by the next one', async () => {
  const program = join(folder, 'worker.mjs');
  await writeFile(program, PROGRAM);
  vi.stubEnv('PELLUX_RESHAPE_WORKER_PATH', program);
  const answers = await Promise.all([reshape(0.25), reshape(0.5), reshape(0.9)]);
  expect(answers.map((frame) => frame[0])).toEqual([0.25, 0.5, 0.5]);
  expect([answers[2] === rgb, rgb.length, lastFaceReshapeRanOffMain()]).toEqual([true, 9000, true]);
  expect(getLastFaceReshapePerfReport()).toMatchObject({ lod: 'preview', grid: 86, cacheHit: true });

  // Plans are forgotten after the calls before, and before those that follow.
  const hit = () => reshape(0.5).then(() => getLastFaceReshapePerfReport()!.cacheHit);
  const before = hit();
  resetFaceReshapePlanCacheOffMain();
  expect(await Promise.all([before, hit()])).toEqual([true, false]);
});

test('without a program, or with nothing to do, no thread is asked', async () => {
  vi.stubEnv('PELLUX_RESHAPE_WORKER_PATH', join(folder, 'gone.js'));
  expect(await reshape(0)).toBe(rgb);
  expect(await reshape(0.5)).toHaveLength(rgb.length);
  expect(lastFaceReshapeRanOffMain()).toBe(false);
});
