import { mkdtemp, rm, truncate, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onnx } from 'onnx-proto';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { AI_USER_COPY, classifyAiError } from '#shared/ai-runtime';
import { systemErrorText } from '#shared/system-error-text';
import { getOrt } from '../editor/onnx-runtime-loader';
import { modelPath, readModelFile } from './model-files';
import { runModel } from './run-model';

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'models-'));
  for (const name of ['twice.onnx', 'cut.onnx']) await writeFile(join(folder, name), twice());
  await truncate(join(folder, 'cut.onnx'), 60);
});
afterAll(() => rm(folder, { recursive: true }));

/** y = x + x, for one row of any length. */
function twice(): Uint8Array {
  const tensor = (name: string) => ({
    name,
    type: { tensorType: { elemType: 1, shape: { dim: [{ dimValue: 1 }, { dimParam: 'n' }] } } },
  });
  const graph = {
    name: 'twice',
    node: [{ opType: 'Add', input: ['x', 'x'], output: ['y'] }],
    input: [tensor('x')],
    output: [tensor('y')],
  };
  return onnx.ModelProto.encode({ irVersion: 7, opsetImport: [{ domain: '', version: 13 }], graph }).finish();
}

const row = (...values: number[]) => ({ data: new Float32Array(values), dims: [1, values.length] });

test('a model is loaded once, answers side by side, and is given back after a rest', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const create = vi.spyOn(getOrt().InferenceSession, 'create');
  const path = join(folder, 'twice.onnx');
  const run = (...values: number[]) => runModel(path, { x: row(...values) }, ['y']);
  const answers = await Promise.all([run(1, 2), run(0.25)]);
  expect(answers).toEqual([{ y: row(2, 4) }, { y: row(0.5) }]);
  vi.advanceTimersByTime(60_000);
  await run(1);
  expect(create).toHaveBeenCalledOnce();
  vi.advanceTimersByTime(10 * 60_000);
  expect(await run(3)).toEqual({ y: row(6) });
  expect(create).toHaveBeenCalledTimes(2);
  vi.useRealTimers();
});

test.each([
  ['a missing model', () => runModel(join(folder, 'none.onnx'), { x: row(1) }, ['y']), 'none.onnx'],
  ['a cut file', () => runModel(join(folder, 'cut.onnx'), { x: row(1) }, ['y']), 'cut.onnx'],
  ['another input', () => runModel(join(folder, 'twice.onnx'), { z: row(1) }, ['y']), '"x"'],
  ['one input more', () => runModel(join(folder, 'twice.onnx'), { x: row(1), z: row(1) }, ['y']), '"z"'],
  [
    'another shape',
    () => runModel(join(folder, 'twice.onnx'), { x: { ...row(1), dims: [1] } }, ['y']),
    '"x"',
  ],
  ['another output', () => runModel(join(folder, 'twice.onnx'), { x: row(1) }, ['z']), '"z"'],
  ['a missing table', () => readModelFile(join(folder, 'table.f32')), 'table.f32'],
])('%s counts as a missing model; the log can name it, the screen does not', async (_, run, named) => {
  const error = await run().then(
    () => null,
    (reason: unknown) => reason,
  );
  expect(classifyAiError(error).code).toBe('AI_MODEL_MISSING');
  expect(String(error)).toContain(named);
  expect(systemErrorText(error)).toBe(AI_USER_COPY.AI_MODEL_MISSING.body);
});

test('a model file is looked for in the named folder first', () => {
  vi.stubEnv('PELLUX_MODELS_DIR', folder);
  expect(modelPath('twice.onnx')).toBe(join(folder, 'twice.onnx'));
  expect(modelPath('icon.png')).toMatch(/resources.icon\.png$/);
  expect(modelPath('none.onnx', 'icon.png')).toMatch(/resources.icon\.png$/);
  expect(modelPath('none.onnx')).toMatch(/resources.none\.onnx$/);
  vi.unstubAllEnvs();
});
