import { readFile, stat } from 'node:fs/promises';
import { MIB } from '#shared/byte-units';
import { clamp } from '#shared/clamp';
import { linearFromSrgb, srgbFromLinear } from '#shared/srgb';

export interface ParsedCube {
  /** Nodes along each side. */
  size: number;
  /** Encoded outputs for encoded inputs: `size`³ colours, the red input running fastest. */
  encodedRgb: Float32Array;
}

export interface LoadedStyleLut {
  size: number;
  /** The file's own nodes, within 0..1: the grade reads these. */
  encodedRgb: Float32Array;
  /** A table of the same size from linear light to linear light. Few of its nodes lie in the shadows. */
  data: Float32Array;
  /** It makes black-and-white photos. */
  hasOnlyGreys: boolean;
  path: string;
}

const MAX_SIZE = 64;
/** Several times what the largest table takes. */
const MAX_BYTES = 64 * MIB;

/** What a file may hold beside its colours; other words of this form say nothing that matters here. */
const KEYWORD = /^[A-Z][A-Z0-9_]*$/;

/** The messages are for the user. */
export function parseCubeText(text: string): ParsedCube {
  let size = 0;
  const values: number[] = [];
  for (let start = 0, end = 0; end < text.length; start = end + 1) {
    end = text.indexOf('\n', start);
    if (end < 0) end = text.length;
    const words = text.slice(start, end).split('#', 1)[0].trim().split(/\s+/);
    const first = words[0];
    if (first === '') continue;
    if (KEYWORD.test(first)) {
      if (first === 'LUT_1D_SIZE') throw new Error('只支持三维 LUT，不支持一维的（1D LUTs）');
      if (first === 'DOMAIN_MIN') expectDomain(words, [0, 0, 0]);
      if (first === 'DOMAIN_MAX') expectDomain(words, [1, 1, 1]);
      if (first === 'LUT_3D_INPUT_RANGE') expectDomain(words, [0, 1]);
      if (first === 'LUT_3D_SIZE') {
        size = Number(words[1]);
        if (!Number.isInteger(size) || size < 2 || size > MAX_SIZE) {
          throw new Error(`LUT_3D_SIZE 应为 2 到 ${MAX_SIZE}`);
        }
      }
      continue;
    }
    if (words.length !== 3) throw new Error(`LUT 的每行数据应为三个数：${words.join(' ').slice(0, 40)}`);
    for (const word of words) {
      const value = Number(word);
      if (!Number.isFinite(Math.fround(value)))
        throw new Error(`LUT 中有不是数字的内容：${word.slice(0, 40)}`);
      values.push(value);
    }
  }
  if (size === 0) throw new Error('这不是三维 LUT 文件（缺少 LUT_3D_SIZE）');
  const expected = size ** 3 * 3;
  if (values.length !== expected) {
    throw new Error(`LUT 的数据不完整（expected ${expected} data values, found ${values.length}）`);
  }
  return { size, encodedRgb: Float32Array.from(values) };
}

function expectDomain([, ...words]: string[], domain: number[]) {
  if (words.length !== domain.length || words.some((word, i) => Number(word) !== domain[i])) {
    throw new Error('只支持输入范围为 0 到 1 的 LUT（[0, 1] domain）');
  }
}

/** For what has only light to look up by. */
export function resampleEncodedToLinear(encodedRgb: ArrayLike<number>, size: number): Float32Array {
  const linear = new Float32Array(size ** 3 * 3);
  const places = Array.from({ length: size }, (_, i) => srgbFromLinear(i / (size - 1)) * (size - 1));
  const steps = [3, 3 * size, 3 * size * size];
  let at = 0;
  for (const blue of places) {
    for (const green of places) {
      for (const red of places) {
        const axes = [red, green, blue].map((place, axis) => {
          const node = Math.min(Math.floor(place), size - 2);
          return { node: node * steps[axis], rest: place - node, step: steps[axis] };
        });
        // Between the four nearest nodes of the cell: a table that keeps greys grey keeps doing so.
        const order = axes.toSorted((a, b) => b.rest - a.rest);
        let node = axes[0].node + axes[1].node + axes[2].node;
        const colour = [0, 0, 0];
        let before = 1;
        for (let corner = 0; corner <= 3; corner++) {
          const rest = order[corner]?.rest ?? 0;
          for (let c = 0; c < 3; c++) colour[c] += (before - rest) * encodedRgb[node + c];
          before = rest;
          node += order[corner]?.step ?? 0;
        }
        for (const value of colour) linear[at++] = linearFromSrgb(clamp(value, 0, 1));
      }
    }
  }
  return linear;
}

export async function loadStyleLutFromFile(path: string): Promise<LoadedStyleLut> {
  if ((await stat(path)).size > MAX_BYTES) throw new Error('文件过大，不是 LUT');
  const { size, encodedRgb: parsed } = parseCubeText(await readFile(path, 'utf8'));
  const encodedRgb = parsed.map((value) => clamp(value, 0, 1));
  const hasOnlyGreys = encodedRgb.every((value, i) => value === encodedRgb[i - (i % 3)]);
  return { size, encodedRgb, data: resampleEncodedToLinear(encodedRgb, size), hasOnlyGreys, path };
}
