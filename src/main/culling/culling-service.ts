import { clamp } from '#shared/clamp';
import { bucketsOf, CULLING_BUCKETS } from '#shared/culling-buckets';
import {
  CULLING_MODEL_VERSION,
  DEFAULT_CULLING_CONFIG,
  type CullingConfig,
  type CullingProgress,
  type CullingResult,
  type CullingRunRequest,
  type EyeBlinkRequest,
} from '#shared/culling-types';
import { errorMessage } from '#shared/error-message';
import { analyzePhotos, cacheFolderFor } from './analyze-photos';
import { findBursts, rankGroups } from './find-bursts';
import { buildDecisions } from './ranking';
import { createRun, type CullingRun } from './run-control';

export { fallbackDHash } from './analyze-photos';

/** What a run pushes to, which is the window that started it. */
export interface CullingSender {
  send(channel: 'culling:progress', payload: CullingProgress): void;
  send(channel: 'culling:eyeBlinkRequest', payload: EyeBlinkRequest): void;
  isDestroyed(): boolean;
}

let current: CullingRun | null = null;

export const pauseCulling = (runId: string) => ofRun(runId)?.pause();
export const resumeCulling = (runId: string) => ofRun(runId)?.resume();
export const cancelCulling = (runId: string) => ofRun(runId)?.cancel();
const ofRun = (runId: string) => (current?.runId === runId ? current : null);

export async function runCullingJob(
  sender: CullingSender,
  request: CullingRunRequest,
): Promise<CullingResult> {
  const start = performance.now();
  // After a reload of the page, nobody waits for the one before.
  current?.cancel();
  const run = createRun(request, (progress) => {
    if (!sender.isDestroyed()) sender.send('culling:progress', progress);
  });
  current = run;
  const end = (state: CullingResult['state'], rest: Partial<CullingResult> = {}): CullingResult => ({
    state,
    decisions: [],
    groups: [],
    buckets: bucketsOf([], CULLING_BUCKETS),
    modelVersion: CULLING_MODEL_VERSION,
    elapsedMs: Math.round(performance.now() - start),
    ...rest,
  });
  try {
    const config = tidyConfig(request.config);
    const photos = await analyzePhotos(run, request.photos, config, (eyes) => {
      if (!sender.isDestroyed()) sender.send('culling:eyeBlinkRequest', eyes);
    });
    run.tell('grouping', '正在归类连拍');
    const bursts = await findBursts(photos, run.signal);
    const inputs = photos.map(({ input }) => input);
    const { decisions, buckets } = buildDecisions(inputs, bursts, config);
    const groups = rankGroups(bursts, decisions);
    run.signal.throwIfAborted();
    const unread = photos.filter(({ input }) => input.unread).length;
    run.complete(unread > 0 ? `分析完成，${unread} 张无法读取` : '分析完成');
    const hits = photos.filter(({ fromCache }) => fromCache).length;
    const counts = cacheFolderFor(config) && { cacheHits: hits, cacheMisses: photos.length - unread - hits };
    return end('completed', { decisions, groups, buckets, ...counts });
  } catch (error) {
    if (run.signal.aborted) return end('cancelled');
    console.error('[culling] the run failed:', error);
    return end('failed', { error: errorMessage(error) });
  } finally {
    if (current === run) current = null;
  }
}

/** The panel's fields let everything through. */
function tidyConfig(config: CullingConfig): CullingConfig {
  const whole = (name: 'maxPicks' | 'groupTopK', low: number, high: number) => {
    const value = Number.parseFloat(String(config[name]));
    return Number.isFinite(value) ? clamp(Math.round(value), low, high) : DEFAULT_CULLING_CONFIG[name];
  };
  return { ...config, maxPicks: whole('maxPicks', 0, 500), groupTopK: whole('groupTopK', 1, 5) };
}
