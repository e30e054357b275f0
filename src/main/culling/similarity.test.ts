import { expect, test } from 'vitest';
import { computeGridEmbedding, cosineSimilarity, l2Normalize } from './embedding';
import { clusterNearDuplicates, type NearDuplicateItem } from './similarity';

const photo = (id: string, mtimeMs: number, dHash: bigint, embedding?: number[]): NearDuplicateItem => ({
  photo: { id, path: `/${id}.jpg`, name: id, mtimeMs },
  dHash,
  ...(embedding && { embedding: l2Normalize(embedding) }),
});

test.each([
  {
    what: 'alike and close in time',
    options: { maxHamming: 2 },
    photos: [photo('a', 0, 0n), photo('b', 500, 1n), photo('c', 60_000, 0xffffn)],
  },
  {
    what: 'hashes a little further apart, embeddings alike',
    options: { maxHamming: 2, embedMergeCosine: 0.9 },
    photos: [
      photo('a', 0, 0n, [1, 2]),
      photo('b', 800, 0b111111n, [1, 2]),
      photo('c', 900, 0x7ffn << 10n, [1, 2]),
    ],
  },
  {
    what: 'a stranger with a hash like theirs',
    options: { maxHamming: 10, embedMergeCosine: 0.92, embedSplitCosine: 0.85 },
    photos: [
      photo('a', 0, 0n, [1, 0, 0, 0]),
      photo('b', 200, 1n, [1, 0.05, 0, 0]),
      photo('c', 400, 2n, [0, 0, 1, 0]),
    ],
  },
  {
    what: 'embeddings of two encoders count as none',
    options: { maxHamming: 2, embedSplitCosine: 0.85 },
    photos: [
      photo('a', 0, 1n << 63n, [1, 0]),
      photo('b', 1, 1n << 63n, [0, 0, 1]),
      photo('c', 2, 0xffn << 40n),
    ],
  },
])('$what: a and b are one burst', ({ options, photos }) => {
  const groups = clusterNearDuplicates(photos, { timeWindowMs: 4000, ...options });
  expect(groups.map(({ photoIds }) => photoIds)).toEqual([['a', 'b']]);
});

test('a burst is found as a chain, in whatever order its photos come', () => {
  const photos = [6000, 0, 3000, 20_000].map((time, index) => photo(String(index), time, 5n));
  const [{ photoIds }, ...others] = clusterNearDuplicates(photos, { timeWindowMs: 4000, maxHamming: 0 });
  expect(photoIds).toEqual(['1', '2', '0']);
  expect(others).toEqual([]);
});

test('the grid tells photos apart by what they show, not by their light', () => {
  const frame = (light: number, bright: (x: number, y: number) => boolean) =>
    Float32Array.from({ length: 3 * 32 * 32 }, (_, i) => {
      const pixel = Math.floor(i / 3);
      return light + (bright(pixel % 32, Math.floor(pixel / 32)) ? 0.3 : 0);
    });
  const embed = (rgb: Float32Array) => computeGridEmbedding(rgb, 32, 32);
  const left = embed(frame(0.4, (x) => x < 16));
  expect(cosineSimilarity(left, embed(frame(0.5, (x) => x < 17)))).toBeGreaterThan(0.95);
  expect(cosineSimilarity(left, embed(frame(0.4, (_, y) => y < 16)))).toBeLessThan(0.3);
  expect(cosineSimilarity(embed(frame(0.4, () => true)), embed(frame(0.4, () => true)))).toBeCloseTo(1, 5);
});
