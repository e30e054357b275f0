import { stat } from 'node:fs/promises';
import { CULLING_MODEL_VERSION, type CullingConfig } from '#shared/culling-types';
import { readCaptureData } from '../editor/decode/capture-data';
import {
  buildCacheKey,
  readPhotoCache,
  serializeMetrics,
  type CullingCacheEntry,
  type StoredMetrics,
} from './analysis-cache';
import { openAnalysisPhoto } from './analysis-photo';
import { embedPhoto, isEncoderBundled } from './embedding';
import { exposureTime } from './exposure-time';
import { measureFaces, type FaceFigures } from './face-quality';
import { drawFaceSheets } from './face-sheets';
import { analyzePhotoQuality } from './quality-metrics';
import { drawBodies } from './legs';
import { groupPhotos } from './group-photos';

export interface AnalysisSettings extends Pick<CullingConfig, 'scene' | 'sensitivity' | 'engineMode'> {
  useFace: boolean;
  /** Null reads nothing from the cache. */
  cacheFolder: string | null;
  /** Also when the cache knows the photo. */
  afresh?: boolean;
}

/** What the photo's own pixels tell; its eyes are still to be looked at. */
export interface PhotoFigures {
  metrics: StoredMetrics;
  /** Null when nothing could look for them. */
  faces: FaceFigures[] | null;
  /** See `drawFaceSheets`. */
  sheets: Uint8Array[];
  /** See `drawBodies`. */
  bodies?: Uint8Array;
  embedding: CullingCacheEntry['embedding'];
  takenAt?: number;
}

export interface PhotoAnalysis {
  /** Of this run's settings, and of the figures alone, which are the same under all of them. */
  keys: { run: string; figures: string };
  /** Under the first of them, else under the second. */
  known?: CullingCacheEntry;
  isHit: boolean;
  figures?: PhotoFigures;
}

async function analyzePhoto(
  path: string,
  { cacheFolder, afresh, ...settings }: AnalysisSettings,
): Promise<PhotoAnalysis> {
  const { mtimeMs, size } = await stat(path);
  const modelVersion = isEncoderBundled() ? `${CULLING_MODEL_VERSION}+dinov2` : CULLING_MODEL_VERSION;
  const file = { path, mtimeMs, size, useFace: settings.useFace };
  const keys = {
    run: buildCacheKey({ ...file, ...settings, modelVersion }),
    figures: buildCacheKey({
      ...file,
      modelVersion: `${modelVersion} figures`,
      scene: 'general',
      sensitivity: 'medium',
      engineMode: 'assist',
    }),
  };
  if (cacheFolder && !afresh) {
    const hit = await readPhotoCache(cacheFolder, keys.run);
    const known = hit ?? (await readPhotoCache(cacheFolder, keys.figures));
    if (known) return { keys, known, isHit: hit !== null };
  }
  return { keys, isHit: false, figures: await measurePhoto(path, settings.useFace) };
}

async function measurePhoto(path: string, useFace: boolean): Promise<PhotoFigures> {
  // One after the other: a read that never ends may hold this photo's thread, not also its neighbour's.
  const photo = await openAnalysisPhoto(path);
  const takenAt = await readCaptureData(path).then(exposureTime, () => undefined);
  const faces = useFace
    ? await measureFaces(photo).catch((error: unknown) => {
        console.error('[culling] faces can not be found:', error);
        return null;
      })
    : null;
  const [metrics, { vector, backend }, sheets, bodies] = await Promise.all([
    analyzePhotoQuality(photo),
    embedPhoto(photo),
    drawFaceSheets(photo, faces ?? []),
    drawBodies(photo, faces ?? []),
  ]);
  return {
    metrics: serializeMetrics(metrics),
    faces,
    sheets,
    bodies,
    embedding: { vector: Array.from(vector, (value) => Number(value.toFixed(4))), backend },
    takenAt,
  };
}

export const cullingTasks = { analyzePhoto, groupPhotos };
