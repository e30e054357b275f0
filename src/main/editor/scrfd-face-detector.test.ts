import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { modelOf } from '../../../tests/support/sky-model';
import { decodeScrfdOutputs, packScrfdInput } from './scrfd-face-detector';

const folder = mkdtempSync(join(tmpdir(), 'pellux-scrfd-'));
afterAll(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

test('the frame is stretched to the input, its channels one after the other', () => {
  const one = packScrfdInput(Float32Array.of(0, 1, 0.5), 1, 1, 1, 1);
  expect([...one]).toEqual([-255 / 256, 255 / 256, 0]);
  const ramp = packScrfdInput(Float32Array.of(0, 0, 0, 1, 1, 1), 2, 1, 4, 1);
  const reds = [...ramp.subarray(0, 4)].map((value) => (value * 128 + 127.5) / 255);
  [0, 0.25, 0.75, 1].forEach((value, column) => expect(reds[column]).toBeCloseTo(value, 5));
});

/** Of a canvas of 640 × 640, the second anchor of the cell in column 20, row 10 sees a face. */
const anchor = 2 * (10 * 80 + 20) + 1;
const scores = new Float32Array(2 * 80 * 80);
const sides = new Float32Array(4 * scores.length);
scores[anchor] = 0.75;
sides.set([1, 2, 3, 4], 4 * anchor);
const face = { left: 152 / 640, top: 64 / 640, right: 184 / 640, bottom: 112 / 640, score: 0.75 };

test('an anchor tells the sides of its box from the corner of its cell', () => {
  const outputs = {
    '443': { data: scores, dims: [12800, 1] },
    // As long as the sides of a coarser grid's boxes.
    '468': { data: new Float32Array(3200), dims: [3200, 1] },
    '446': { data: sides, dims: [12800, 4] },
  };
  expect(decodeScrfdOutputs(outputs, 640, 640, 0.5)).toEqual([face]);
  expect(decodeScrfdOutputs(outputs, 640, 640, 0.8)).toEqual([]);
});

test('faces are found with it where no other detector lies', async () => {
  mkdirSync(join(folder, 'face-detect'));
  writeFileSync(join(folder, 'face-detect/scrfd_500m.onnx'), alwaysThatFace());
  vi.stubEnv('PELLUX_RESOURCES_DIR', folder);
  vi.resetModules();
  const { detectFaceBoxesRgb, preferredFaceDetectBackend } = await import('./face-detect');
  expect(preferredFaceDetectBackend()).toBe('scrfd');
  const { boxes, backend } = await detectFaceBoxesRgb(new Float32Array(3 * 40 * 20), 40, 20);
  expect(backend).toBe('scrfd');
  expect(boxes).toMatchObject([{ ...face, x: face.left, width: face.right - face.left }]);
});

/** In place of the published model, with its inputs and outputs. */
function alwaysThatFace() {
  const value = (name: string, dims: number[]) => ({
    name,
    type: { tensorType: { elemType: 1, shape: { dim: dims.map((dimValue) => ({ dimValue })) } } },
  });
  const outputs = [1, 4, 10].flatMap((values) =>
    [8, 16, 32].map((stride) => {
      const count = 2 * (640 / stride) ** 2;
      const told = stride === 8 && { 1: scores, 4: sides }[values];
      return {
        name: `${values}${stride}`,
        dims: [count, values],
        data: told || new Float32Array(values * count),
      };
    }),
  );
  return modelOf({
    name: 'face',
    node: outputs.map(({ name }) => ({ opType: 'Identity', input: [`${name} held`], output: [name] })),
    initializer: outputs.map(({ name, dims, data }) => ({
      ...{ name: `${name} held`, dims, dataType: 1 },
      rawData: new Uint8Array(data.buffer),
    })),
    input: [value('input.1', [1, 3, 640, 640])],
    output: outputs.map(({ name, dims }) => value(name, dims)),
  });
}
