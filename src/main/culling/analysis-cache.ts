import { createHash, randomUUID } from 'node:crypto';
import { mkdir, readFile, rm, utimes, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type {
  CullingEngineMode,
  CullingScene,
  CullingSensitivity,
  FaceAnalysis,
  FaceGates,
  QualityGates,
  QualityMetrics,
} from '#shared/culling-types';
import { rename } from '#shell/rename';
import type { AestheticScore } from './aesthetic';

/** Another one for each change of the entries' form. */
export const CULLING_CACHE_FORMAT = 'culling-analysis-1';

export interface CullingCacheKeyInput {
  path: string;
  mtimeMs: number;
  size: number;
  modelVersion: string;
  scene: CullingScene;
  sensitivity: CullingSensitivity;
  useFace: boolean;
  engineMode: CullingEngineMode;
}

/** JSON has no integers of 64 bits. */
export type StoredMetrics = Omit<QualityMetrics, 'dHash'> & { dHash: string };

export interface CullingCacheEntry {
  format: string;
  modelVersion: string;
  metrics: StoredMetrics;
  gates: QualityGates;
  face?: FaceAnalysis;
  faceGates?: FaceGates;
  /** The page should have looked for bodies, and could not. */
  lacksBodies?: boolean;
  embedding: { vector: number[]; backend: string };
  aesthetic: AestheticScore;
  /** When the photo was taken, in ms, where its file tells. */
  takenAt?: number;
}

let folder: string | null = null;

/** Null turns the cache off. */
export function setCullingCacheDir(path: string | null) {
  folder = path;
}
export const cullingCacheDir = () => folder;

/** Serves as a file's name. */
export function buildCacheKey(input: CullingCacheKeyInput): string {
  const { path, mtimeMs, size, modelVersion, scene, sensitivity, useFace, engineMode } = input;
  const identity = JSON.stringify([
    path,
    mtimeMs,
    size,
    modelVersion,
    scene,
    sensitivity,
    useFace,
    engineMode,
  ]);
  return createHash('sha256').update(identity).digest('hex').slice(0, 40);
}

export const serializeMetrics = (metrics: QualityMetrics): StoredMetrics => ({
  ...metrics,
  dHash: String(metrics.dHash),
});
export const deserializeMetrics = (metrics: StoredMetrics): QualityMetrics => ({
  ...metrics,
  dHash: BigInt(metrics.dHash),
});

/** Null for what isn't there, can't be read or has another form. */
export async function readPhotoCache(dir: string, key: string): Promise<CullingCacheEntry | null> {
  const path = fileOf(dir, key);
  try {
    const entry = JSON.parse(await readFile(path, 'utf8')) as CullingCacheEntry | null;
    if (entry?.format !== CULLING_CACHE_FORMAT) return null;
    // Many systems don't note by themselves when a file was read.
    const now = new Date();
    await utimes(path, now, now).catch(() => {});
    return entry;
  } catch {
    return null;
  }
}

/** Complete, or not at all. */
export async function writePhotoCache(dir: string, key: string, entry: CullingCacheEntry): Promise<void> {
  await mkdir(dir, { recursive: true });
  const temporary = join(dir, `${randomUUID()}.tmp`);
  try {
    await writeFile(temporary, JSON.stringify(entry));
    await rename(temporary, fileOf(dir, key));
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
}

const fileOf = (dir: string, key: string) => join(dir, `${key}.json`);
