import { clamp } from './clamp';
import type { GradeToRgbaMetrics } from './preview-stage';

/** In ms. */
export interface DurationSummary {
  count: number;
  p50: number;
  p95: number;
  max: number;
}

/** The memory of one process, in bytes. */
export interface PreviewMemorySample {
  rss: number;
  heapUsed: number;
  external: number;
  arrayBuffers: number;
}

/** Nearest rank: always one of the samples. */
export function percentileMs(samples: readonly number[], percent: number): number {
  const sorted = [...samples].sort((a, b) => a - b);
  return sorted[clamp(Math.ceil((percent / 100) * sorted.length) - 1, 0, sorted.length - 1)] ?? 0;
}

export const summarizeDurations = (durations: readonly number[]): DurationSummary => ({
  count: durations.length,
  p50: percentileMs(durations, 50),
  p95: percentileMs(durations, 95),
  max: percentileMs(durations, 100),
});

const GRADE_STAGE_TIMES = [
  'processSrgbMs',
  'cleanPassMs',
  'postCapsMs',
  'brightAvoidMs',
  'styleLutPersonMs',
  'retouchMs',
  'faceFixMs',
  'neckMs',
  'whitenMs',
  'reshapeMs',
  'bodyMs',
  'clothingMs',
  'imageMs',
  'localMs',
  'rgbaLoopMs',
] as const satisfies readonly (keyof GradeToRgbaMetrics)[];

export type GradeStageTimes = Pick<GradeToRgbaMetrics, (typeof GRADE_STAGE_TIMES)[number] | 'totalMs'>;

export const attributedGradeMs = (metrics: GradeStageTimes): number =>
  GRADE_STAGE_TIMES.reduce((sum, stage) => sum + metrics[stage], 0);

/** Whether the stages account for the whole time, but for 5 ms or 5 %. */
export const gradeMetricsAttributionOk = (metrics: GradeStageTimes): boolean =>
  Math.abs(metrics.totalMs - attributedGradeMs(metrics)) <= Math.max(5, 0.05 * metrics.totalMs);
