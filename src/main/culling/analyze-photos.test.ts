import { expect, test, vi } from 'vitest';
import { DEFAULT_CULLING_CONFIG } from '#shared/culling-types';
import { analyzePhotos } from './analyze-photos';
import { cullingProcesses } from './culling-processes';
import { createRun } from './run-control';

vi.mock('./culling-processes', () => ({ cullingProcesses: [vi.fn(), vi.fn()], PHOTOS_EACH: 2 }));

const figures = {
  metrics: {
    underexposure: 0,
    overexposure: 0,
    blur: 60,
    dynamicRange: 0.7,
    dHash: '1',
    width: 1,
    height: 1,
  },
  faces: null,
  sheets: [],
  embedding: { vector: [1], backend: 'grid' },
};

/** Each photo is named by how often it takes too long. */
async function analyze(names: string[]) {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const tries = new Map<string, number[]>();
  for (const process of cullingProcesses) {
    vi.mocked(process).mockImplementation((async (_: string, [path]: [string], { timeoutMs = 0 }) => {
      const before = tries.get(path) ?? [];
      tries.set(path, [...before, timeoutMs]);
      if (before.length < Number.parseInt(path))
        throw Object.assign(new Error(), { code: 'DEADLINE_EXCEEDED' });
      return { keys: { run: '', figures: '' }, isHit: false, figures };
    }) as never);
  }
  const photos = names.map((name) => ({ id: name, path: name, name, mtimeMs: 0 }));
  const run = createRun({ runId: '', photos, config: DEFAULT_CULLING_CONFIG }, () => {});
  const config = { ...DEFAULT_CULLING_CONFIG, engineMode: 'rules', useAnalysisCache: false } as const;
  const analyzed = await analyzePhotos(run, photos, config, () => {});
  return { unread: analyzed.map(({ input }) => input.unread ?? false), tries };
}

test('a photo that took too long has a second try with more time', async () => {
  const { unread, tries } = await analyze(['1 slow', '0', '2 hung', '0 other']);
  expect(unread).toEqual([false, false, true, false]);
  expect(tries.get('1 slow')).toEqual([15_000, 60_000]);
  expect(tries.get('2 hung')).toHaveLength(2);
});

test('where every photo hangs, few cost a second wait', async () => {
  const { unread, tries } = await analyze(Array.from({ length: 40 }, (_, i) => `9 ${i}`));
  expect(unread).not.toContain(false);
  expect([...tries.values()].filter(({ length }) => length > 1).length).toBe(16);
});
