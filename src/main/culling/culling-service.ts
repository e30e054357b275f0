import { createHash } from 'node:crypto';
import { availableParallelism } from 'node:os';
import { clamp } from '#shared/clamp';
import {
  CULLING_MODEL_VERSION,
  DEFAULT_CULLING_CONFIG,
  type CullingConfig,
  type CullingDecision,
  type CullingGroup,
  type CullingPhotoInput,
  type CullingProgress,
  type CullingResult,
  type CullingRunRequest,
  type EyeBlinkRequest,
} from '#shared/culling-types';
import { errorMessage } from '#shared/error-message';
import { builtProgram } from '../built-program';
import { isYunetBundled } from '../editor/yunet-face-detector';
import { runScan } from '../library/library-processes';
import { createWorkerProcess } from '../worker-process';
import { scoreAesthetic } from './aesthetic';
import {
  CULLING_CACHE_FORMAT,
  cullingCacheDir,
  deserializeMetrics,
  writePhotoCache,
  type CullingCacheEntry,
} from './analysis-cache';
import { cullingTasks, type AnalysisSettings, type PhotoFigures } from './culling-tasks';
import { askForEyes } from './eye-exchange';
import { evaluateFaceGates, judgeFaces, metricsWithFaces } from './face-quality';
import { packPhotos } from './group-photos';
import { evaluateQualityGates } from './quality-metrics';
import { bucketsOf, buildDecisions, type CullingRankInput } from './ranking';
import type { NearDuplicateOptions } from './similarity';

/** What a run pushes to, which is the window that started it. */
export interface CullingSender {
  send(channel: 'culling:progress', payload: CullingProgress): void;
  send(channel: 'culling:eyeBlinkRequest', payload: EyeBlinkRequest): void;
  isDestroyed(): boolean;
}

/** A model holds up its process's event loop: several processes look for faces at once, while others decode. */
const PROCESSES = clamp(Math.floor(availableParallelism() / 2), 1, 4);
const PHOTOS_EACH = 2;
const processes = Array.from({ length: PROCESSES }, () =>
  createWorkerProcess(builtProgram('culling-worker.js'), cullingTasks, {
    threads: PHOTOS_EACH,
    background: true,
    restMs: 60_000,
  }),
);

/** The learned encoder sees what a picture shows, the grid only where it is bright and of which colour. */
const GROUPING: Record<string, NearDuplicateOptions> = {
  dinov2: { timeWindowMs: 4000, maxHamming: 10, embedMergeCosine: 0.92, embedSplitCosine: 0.85 },
  grid: { timeWindowMs: 4000, maxHamming: 10, embedMergeCosine: 0.85, embedSplitCosine: 0.6 },
};

/** Some hundred thousand analyses. */
const CACHE_MAX_BYTES = 512 * 2 ** 20;

interface Analyzed {
  input: CullingRankInput;
  time: number;
  embedding: CullingCacheEntry['embedding'] | null;
  fromCache: boolean;
}

let current: ReturnType<typeof createRun> | null = null;

export const pauseCulling = (runId: string) => ofRun(runId)?.pause();
export const resumeCulling = (runId: string) => ofRun(runId)?.resume();
export const cancelCulling = (runId: string) => ofRun(runId)?.cancel();
const ofRun = (runId: string) => (current?.runId === runId ? current : null);

export async function runCullingJob(
  sender: CullingSender,
  request: CullingRunRequest,
): Promise<CullingResult> {
  const start = performance.now();
  const push: CullingSender['send'] = (channel: string, payload: unknown) => {
    if (!sender.isDestroyed()) sender.send(channel as 'culling:progress', payload as CullingProgress);
  };
  // After a reload of the page, nobody waits for the one before.
  current?.cancel();
  const run = createRun(request, (progress) => push('culling:progress', progress));
  current = run;
  const end = (state: CullingResult['state'], rest: Partial<CullingResult> = {}): CullingResult => ({
    state,
    decisions: [],
    groups: [],
    buckets: bucketsOf([]),
    modelVersion: CULLING_MODEL_VERSION,
    elapsedMs: Math.round(performance.now() - start),
    ...rest,
  });
  try {
    const config = tidyConfig(request.config);
    const photos = await analyzeAll(run, request.photos, config, push);
    run.tell('grouping', '正在归类连拍');
    const bursts = await findBursts(photos, run.signal);
    const inputs = photos.map(({ input }) => input);
    const { decisions, buckets } = buildDecisions(inputs, bursts, config);
    const groups = rankGroups(bursts, decisions);
    run.signal.throwIfAborted();
    const unread = photos.filter(({ input }) => input.unread).length;
    run.complete(unread > 0 ? `分析完成，${unread} 张无法读取` : '分析完成');
    const hits = photos.filter(({ fromCache }) => fromCache).length;
    const counts = usesCache(config) && { cacheHits: hits, cacheMisses: photos.length - unread - hits };
    return end('completed', { decisions, groups, buckets, ...counts });
  } catch (error) {
    if (run.signal.aborted) return end('cancelled');
    console.error('[culling] the run failed:', error);
    return end('failed', { error: errorMessage(error) });
  } finally {
    if (current === run) current = null;
  }
}

const usesCache = ({ useAnalysisCache }: CullingConfig) => useAnalysisCache && cullingCacheDir() !== null;

/** The panel's fields let everything through. */
function tidyConfig(config: CullingConfig): CullingConfig {
  const whole = (name: 'maxPicks' | 'groupTopK', low: number, high: number) => {
    const value = Number.parseFloat(String(config[name]));
    return Number.isFinite(value) ? clamp(Math.round(value), low, high) : DEFAULT_CULLING_CONFIG[name];
  };
  return { ...config, maxPicks: whole('maxPicks', 0, 500), groupTopK: whole('groupTopK', 1, 5) };
}

/** How far a run is, and whether it may go on. */
function createRun({ runId, photos }: CullingRunRequest, push: (progress: CullingProgress) => void) {
  const ending = new AbortController();
  const total = photos.length;
  let done = 0;
  let paused = false;
  let atWork = 0;
  let wake: (() => void)[] = [];
  const progress = (state: CullingProgress['state'], phase: string, message: string) =>
    push({ runId, state, done, total, phase, message });
  const goOn = () => {
    paused = false;
    wake.forEach((resolve) => resolve());
    wake = [];
  };

  return {
    runId,
    signal: ending.signal,
    pause: () => void (paused = true),
    resume() {
      if (paused) progress('running', 'metrics', '正在分析');
      goOn();
    },
    cancel() {
      ending.abort();
      goOn();
    },
    tell: (phase: string, message: string) => progress('running', phase, message),
    complete: (message: string) => progress('completed', 'done', message),

    /** Does the work on each photo, on several at once. A pause lets those begun end. */
    async forEach(lanes: number, work: (index: number, lane: number) => Promise<void>) {
      let next = 0;
      const go = async (lane: number) => {
        while (next < total) {
          if (paused) {
            if (atWork === 0) progress('paused', 'metrics', '已暂停');
            await new Promise<void>((resolve) => wake.push(resolve));
            continue;
          }
          ending.signal.throwIfAborted();
          atWork++;
          try {
            await work(next++, lane);
            ending.signal.throwIfAborted();
            done++;
            progress('running', 'metrics', '正在分析');
          } finally {
            atWork--;
          }
        }
      };
      await Promise.all(Array.from({ length: Math.min(lanes, total) }, (_, lane) => go(lane)));
      ending.signal.throwIfAborted();
    },
  };
}

async function analyzeAll(
  run: ReturnType<typeof createRun>,
  photos: readonly CullingPhotoInput[],
  config: CullingConfig,
  push: CullingSender['send'],
): Promise<Analyzed[]> {
  const { scene, sensitivity, engineMode, perPhotoTimeoutMs } = config;
  const useFace = (engineMode === 'assist' || engineMode === 'full') && isYunetBundled();
  const cacheFolder = usesCache(config) ? cullingCacheDir() : null;
  const settings: AnalysisSettings = { scene, sensitivity, engineMode, useFace, cacheFolder };
  const eyes = useFace ? askForEyes((channel, request) => push(channel, request)) : null;
  const options = {
    signal: run.signal,
    ...(perPhotoTimeoutMs > 0 && { timeoutMs: perPhotoTimeoutMs }),
  };

  async function analyze({ id, path, mtimeMs }: CullingPhotoInput, lane: number): Promise<Analyzed> {
    const ask = (afresh: boolean) =>
      processes[lane % PROCESSES]('analyzePhoto', [path, { ...settings, afresh }], options);
    let { keys, known, isHit, figures } = await ask(false);
    const lacksEyes = known?.face && known.face.faceCount > 0 && known.face.eyeBackend !== 'mediapipe';
    if (lacksEyes && (await eyes?.available())) {
      ({ keys, known, isHit, figures } = await ask(true));
    }
    const measured = figures ? await complete(figures) : known!;
    const entry = isHit ? known! : await judge(measured, config);
    const isWhole = !useFace || figures?.faces !== null;
    if (cacheFolder && !isHit && isWhole) {
      const write = (key: string) => writePhotoCache(cacheFolder, key, entry);
      await Promise.all([write(keys.run), ...(figures ? [write(keys.figures)] : [])]).catch(
        (error: unknown) => console.error('[culling] an analysis could not be kept:', error),
      );
    }
    return {
      input: {
        photoId: id,
        metrics: deserializeMetrics(entry.metrics),
        gates: entry.gates,
        face: entry.face,
        faceClosedEyes: entry.faceGates?.closedEyes,
        faceBlurry: entry.faceGates?.faceBlurry,
        aesthetic: entry.aesthetic,
      },
      time: entry.takenAt ?? mtimeMs,
      embedding: entry.embedding,
      fromCache: isHit,
    };
  }

  /** Outside of the photo's own time: the page looks at the faces. */
  async function complete({ metrics, faces, sheets, embedding, takenAt }: PhotoFigures): Promise<Measured> {
    if (!useFace) return { metrics, embedding, takenAt };
    const looks = eyes && sheets.length > 0 ? await eyes.measure(sheets) : null;
    const { face, seen } = judgeFaces(faces, looks);
    return { metrics: metricsWithFaces(metrics, seen), face, embedding, takenAt };
  }

  // After a shoot of new photos, the oldest analyses may have to go.
  const trim = (folder: string) =>
    runScan('trimFolder', [folder, CACHE_MAX_BYTES]).catch((error: unknown) =>
      console.error('[culling] the cache could not be trimmed:', error),
    );

  const analyzed: Analyzed[] = new Array(photos.length);
  await run.forEach(PROCESSES * PHOTOS_EACH, async (index, lane) => {
    const photo = photos[index];
    try {
      analyzed[index] = await analyze(photo, lane);
    } catch (error) {
      run.signal.throwIfAborted();
      console.warn(`[culling] "${photo.name}" could not be analysed:`, errorMessage(error));
      analyzed[index] = unreadPhoto(photo, index);
    }
  });
  if (cacheFolder && analyzed.some(({ fromCache }) => !fromCache)) void trim(cacheFolder);
  return analyzed;
}

type Measured = Pick<CullingCacheEntry, 'metrics' | 'face' | 'embedding' | 'takenAt'>;

/** What the scene and the sensitivity make of the figures. */
async function judge(
  { metrics, face, embedding, takenAt }: Measured,
  { scene, sensitivity }: CullingConfig,
): Promise<CullingCacheEntry> {
  const quality = deserializeMetrics(metrics);
  return {
    format: CULLING_CACHE_FORMAT,
    modelVersion: CULLING_MODEL_VERSION,
    metrics,
    gates: evaluateQualityGates(quality, sensitivity),
    ...(face && { face, faceGates: evaluateFaceGates(face, sensitivity) }),
    embedding,
    aesthetic: await scoreAesthetic({ metrics: quality, face, scene, embedding: embedding.vector }),
    takenAt,
  };
}

/** Nothing is known of it, and no other photo is like it. */
function unreadPhoto({ id, path, mtimeMs }: CullingPhotoInput, index: number): Analyzed {
  const metrics = {
    underexposure: 0,
    overexposure: 0,
    blur: 50,
    dynamicRange: 0.7,
    dHash: fallbackDHash(`${path}:${index}`),
    width: 0,
    height: 0,
  };
  const gates = { underexposed: false, overexposed: false, blurry: false };
  return {
    input: { photoId: id, metrics, gates, unread: true },
    time: mtimeMs,
    embedding: null,
    fromCache: false,
  };
}

export function fallbackDHash(seed: string): bigint {
  return createHash('sha256').update(seed).digest().readBigUInt64BE();
}

/** Off this event loop: tens of thousands of copies may all have one time. */
async function findBursts(photos: readonly Analyzed[], signal: AbortSignal): Promise<CullingGroup[]> {
  const backend = photos.find(({ embedding }) => embedding)?.embedding?.backend ?? 'grid';
  const packed = packPhotos(
    photos.map(({ input, time, embedding }) => ({
      time,
      dHash: input.metrics.dHash,
      embedding: embedding?.vector ?? [],
    })),
  );
  const bursts = await processes[0]('groupPhotos', [packed, GROUPING[backend]], { signal });
  return bursts.map((members, index) => {
    const photoIds = members.map((member) => photos[member].input.photoId);
    return {
      groupId: `group-${index + 1}`,
      photoIds,
      representativeId: photoIds[0],
      rankedPhotoIds: photoIds,
    };
  });
}

function rankGroups(groups: readonly CullingGroup[], decisions: readonly CullingDecision[]): CullingGroup[] {
  const ranks = new Map(decisions.map(({ photoId, groupRank }) => [photoId, groupRank ?? 0]));
  return groups.map((group) => {
    const rankedPhotoIds = [...group.photoIds].sort((a, b) => ranks.get(a)! - ranks.get(b)!);
    return { ...group, representativeId: rankedPhotoIds[0], rankedPhotoIds };
  });
}
