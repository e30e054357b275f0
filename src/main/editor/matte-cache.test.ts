import { beforeEach, expect, test } from 'vitest';
import { RAW_DECODE_DEFAULTS } from '#shared/editor-types';
import * as cache from './matte-cache';

const keyOf = (sourcePath: string) =>
  cache.matteCacheKey({ sourcePath, ...RAW_DECODE_DEFAULTS, fileTag: '1000:8' });
const matte = (value: number, length = 4) => ({
  data: new Float32Array(length).fill(value),
  width: length,
  height: 1,
});

beforeEach(() => {
  cache.clearMatteCache();
  cache.configureMatteCacheBudget(null);
});

test('the least recently used matte leaves first, and one that is too large never enters', () => {
  const [a, b, c, d] = ['a', 'b', 'c', 'd'].map(keyOf) as [string, string, string, string];
  cache.configureMatteCacheBudget(48);
  cache.setCachedMatte('sky', a, matte(0.1));
  cache.setCachedMatte('sky', a, matte(0.2));
  cache.setCachedMatte('sky', b, matte(0.3));
  cache.setCachedMatte('person', c, matte(0.4));
  cache.getCachedMatte('sky', a);
  cache.setCachedMatte('sky', d, matte(0.5));
  const held = [a, b, d].map((key) => cache.getCachedMatte('sky', key)?.data[0]?.toFixed(1));
  expect(held).toEqual(['0.2', undefined, '0.5']);
  cache.configureMatteCacheBudget(null);
  for (const key of [b, d]) cache.setCachedMatte('sky', key, matte(1, 8 * 1024 * 1024));
  expect(cache.getCachedMatte('sky', b)).toBeNull();
  expect(cache.getCachedMatte('sky', d)?.data[0], 'the one before').toBe(0.5);
  expect(cache.getCachedMatte('person', c)).not.toBeNull();
});

test('a photo is dropped by its whole path alone', () => {
  const paths = ['/photos/a', '/photos/a|b.jpg', '/photos/a.jpg'];
  for (const path of paths) cache.patchCachedPortrait(keyOf(path), { faceGeoms: [] });
  cache.dropMattesForSourcePath('/photos/a');
  expect(paths.map((path) => cache.getCachedPortrait(keyOf(path)))).toEqual([
    null,
    { skinAlpha: null, faceGeoms: [], bodyPose: null },
    { skinAlpha: null, faceGeoms: [], bodyPose: null },
  ]);
});
