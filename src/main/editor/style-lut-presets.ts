/*
 * Finds the colour table for the path that an edit holds and shares it among callers. The path is
 * first turned into that of the bundled copy where it names one; then the file's time and size
 * join it as the cache key, so a changed file is read anew. A miss reads the file in a worker, or
 * in this thread when there is no built worker program.
 */
import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import {
  BUNDLED_STYLE_LUT_FILE_NAMES,
  remapBundledStyleLutPath,
  type StyleLutPreset,
} from '#shared/style-lut-ref';
import { builtProgram } from '../built-program';
import { resourcesDir } from '../resources-dir';
import { loadStyleLutFromFile, type LoadedStyleLut } from './style-lut';

const LABELS: Record<(typeof BUNDLED_STYLE_LUT_FILE_NAMES)[number], string> = {
  'white_film.cube': '白调胶片',
  'clean_bright.cube': '清透明亮',
  'warm_film.cube': '暖调胶片',
  'teal_orange.cube': '青橙电影',
  'soft_portrait.cube': '柔和人像',
  'bw_classic.cube': '经典黑白',
  'vivid_pop.cube': '鲜艳浓郁',
};

const bundledPaths = new Map<string, string>(
  BUNDLED_STYLE_LUT_FILE_NAMES.map((name) => [name, join(resourcesDir, 'style-luts', name)]),
);

export const listBundledStyleLutPresets = (): StyleLutPreset[] =>
  BUNDLED_STYLE_LUT_FILE_NAMES.map((name) => ({
    id: name.replace('.cube', ''),
    label: LABELS[name],
    path: bundledPaths.get(name)!,
  }));

/** The latest use comes last. */
const cache = new Map<string, Promise<LoadedStyleLut>>();
const MAX_TABLES = 16;

/** Tells one content of the look's file from another; rejects when the file is gone. */
export async function styleLutRevision(storedPath: string): Promise<string> {
  const path = remapBundledStyleLutPath(storedPath, bundledPaths);
  const { mtimeMs, size } = await stat(path);
  return `${path}:${mtimeMs}:${size}`;
}

/** The table of a look, by the path that the edit holds. It is shared: nobody writes to it. */
export async function getCachedStyleLut(storedPath: string): Promise<LoadedStyleLut> {
  const revision = await styleLutRevision(storedPath);
  // The promise is cached before it settles, so calls that overlap share one read.
  const table = cache.get(revision) ?? load(remapBundledStyleLutPath(storedPath, bundledPaths));
  // Setting a key that is already there would leave it in its old place, so it is deleted first
  // and lands at the end.
  cache.delete(revision);
  cache.set(revision, table);
  for (const oldest of cache.keys()) {
    if (cache.size <= MAX_TABLES) break;
    cache.delete(oldest);
  }
  try {
    return await table;
  } catch (error) {
    // The disk may answer next time.
    if (cache.get(revision) === table) cache.delete(revision);
    throw error;
  }
}

function load(path: string): Promise<LoadedStyleLut> {
  const program = builtProgram('style-lut-worker.js');
  if (!program) return loadStyleLutFromFile(path);
  return new Promise((resolve, reject) => {
    const worker = new Worker(program, { workerData: path });
    worker.once('message', resolve).once('error', reject);
    // After a message this rejection changes nothing; without it, a worker that ends silently
    // would leave callers waiting for good.
    worker.once('exit', () => reject(new Error('风格 LUT 读取中断')));
  });
}
