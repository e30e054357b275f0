import type { GradeToRgbaMetrics, PreviewStageReport, StageCacheKeyInput } from '#shared/preview-stage';
import type { ProcessParams } from '#shared/process-params';
import { lastRgbaQuantizeRanOffMain, quantizeSrgbToRgba8OffMain } from './quantize-rgba-worker-host';
import { carryFurther } from './stages/carry';
import { CACHED_STAGES, isCachedStage, type CachedStage, type StageCache } from './stages/stage-cache';
import { STAGES } from './stages';
import { wholePhoto, type RenderContext, type StageFrame } from './stages/stage';

export { applyColorGrade } from './apply-color-grade';

type WholePhoto = ReturnType<typeof wholePhoto>;

/** Unless it says otherwise, the buffer shows a whole photo. */
export interface GradeContext extends Omit<RenderContext, keyof WholePhoto>, Partial<WholePhoto> {
  /** Of the open photo's session; an export has none. */
  cache?: { stages: StageCache; keys: StageCacheKeyInput };
}

export interface GradedFrame {
  width: number;
  height: number;
  /** R, G, B, A; nobody else holds them. */
  pixels: Uint8ClampedArray<ArrayBuffer>;
  /** One text for each part of the edit that failed. */
  warnings: string[];
  /** The same for those that lacked what they work with. On the screen that is often on its way, in a file it is final. */
  lacked: string[];
  report: PreviewStageReport;
}

const NOTHING_DONE: Omit<GradeToRgbaMetrics, 'width' | 'height' | 'skippedColor' | 'skippedBeauty'> = {
  processSrgbMs: 0,
  cleanPassMs: 0,
  postCapsMs: 0,
  brightAvoidMs: 0,
  styleLutPersonMs: 0,
  jsFloatByteRoundtrips: 0,
  nativeBufferCopies: 0,
  retouchMs: 0,
  faceFixMs: 0,
  neckMs: 0,
  whitenMs: 0,
  reshapeMs: 0,
  bodyMs: 0,
  clothingMs: 0,
  imageMs: 0,
  localMs: 0,
  rgbaLoopMs: 0,
  totalMs: 0,
  rgbaOffMain: false,
};

let lastMetrics: GradeToRgbaMetrics | null = null;

/** Of the last render that completed, for the screen or for a file. */
export const lastGradeToRgbaMetrics = () => lastMetrics;

/** The whole edit of one frame. The pixels given are only read. */
export async function gradeToRgba(
  rgb: Float32Array,
  width: number,
  height: number,
  params: Partial<ProcessParams>,
  context: GradeContext = {},
): Promise<GradedFrame> {
  const start = performance.now();
  const { cache, signal } = context;
  const hit = cache && lastCachedOutput(cache);
  const skipped = { skippedColor: Boolean(hit), skippedBeauty: hit?.stage === 'faceFix' };
  const metrics: GradeToRgbaMetrics = { ...NOTHING_DONE, ...skipped, width, height };
  const warnings = [...(hit?.warnings ?? [])];
  const lacked = new Set<string>();

  const stageContext: RenderContext = {
    ...wholePhoto({ width, height }),
    ...context,
    ...(hit && { carry: hit.carry }),
    ...(cache && { takeSpare: cache.stages.takeSpare }),
  };
  const frame: StageFrame = { rgb: hit?.rgb ?? rgb, width, height, owned: false };
  for (const stage of STAGES.slice(STAGES.findIndex(({ name }) => name === hit?.stage) + 1)) {
    signal?.throwIfAborted();
    if (stage.hasWork(params)) {
      const { rgb: before, owned } = frame;
      const result = await stage.run(frame, params, stageContext);
      addMetrics(metrics, result.metrics);
      if (result.warning) warnings.push(result.warning);
      if (result.warp) stageContext.carry = carryFurther(stageContext.carry, result.warp);
      if (result.rgb && result.rgb !== before) {
        Object.assign(frame, { rgb: result.rgb, owned: true });
        if (owned) cache?.stages.giveBack(before);
      }
      for (const part of result.lacked ?? []) lacked.add(part);
    }
    if (cache && isCachedStage(stage.name)) {
      const output = { rgb: frame.rgb, warnings: [...warnings], carry: stageContext.carry };
      cache.stages.keep(stage.name, cache.keys, output, frame.owned);
      frame.owned = false;
    }
  }

  signal?.throwIfAborted();
  const quantizeStart = performance.now();
  const pixels = await quantizeSrgbToRgba8OffMain(frame.rgb, width, height, {
    transferInput: frame.owned,
    into: context.rgba,
  });
  if (frame.owned) cache?.stages.giveBack(frame.rgb);

  lastMetrics = {
    ...metrics,
    rgbaLoopMs: performance.now() - quantizeStart,
    rgbaOffMain: lastRgbaQuantizeRanOffMain(),
    totalMs: performance.now() - start,
  };
  const report = {
    ...skipped,
    colorCacheHit: skipped.skippedColor,
    portraitCacheHit: skipped.skippedBeauty,
  };
  return { width, height, pixels, warnings, lacked: [...lacked], report };
}

/** Two stages may count their time under one name. */
function addMetrics(all: GradeToRgbaMetrics, own: Partial<GradeToRgbaMetrics> = {}) {
  for (const [name, value] of Object.entries(own) as [keyof GradeToRgbaMetrics, number | boolean][]) {
    const sum = typeof value === 'number' ? (all[name] as number) + value : value;
    Object.assign(all, { [name]: sum });
  }
}

function lastCachedOutput({ stages, keys }: NonNullable<GradeContext['cache']>) {
  for (const stage of (Object.keys(CACHED_STAGES) as CachedStage[]).reverse()) {
    const output = stages.find(stage, keys);
    if (output) return { ...output, stage };
  }
  return null;
}
