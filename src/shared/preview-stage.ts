import type { ColorGradeMetrics } from './color-grade-types';
import { isRecord } from './is-record';
import type { ProcessParams } from './process-params';
import { STAGE_TABLE, stageOfParam, type StageName } from './stages';

/** The steps of a render as reports know them: lens distortion counts as colour there. */
export type PreviewStageName = Exclude<StageName, 'lens'> | 'present';

const reportedAs = (stage: StageName): PreviewStageName => (stage === 'lens' ? 'color' : stage);

export const stageForParamKey = (key: string): PreviewStageName => reportedAs(stageOfParam(key));

/** The first step that two edits don't share; "present" when they are the same. */
export function earliestDirtyStage(
  previous: Partial<ProcessParams>,
  next: Partial<ProcessParams>,
): PreviewStageName {
  const [before, after] = [previous, next] as Record<string, unknown>[];
  const dirty = new Set(
    Object.keys({ ...before, ...after })
      .filter(
        (key) => !(key in before && key in after) || contentText(before[key]) !== contentText(after[key]),
      )
      .map(stageForParamKey),
  );
  return STAGE_TABLE.map(({ name }) => reportedAs(name)).find((stage) => dirty.has(stage)) ?? 'present';
}

/** The same text for the same content, whatever the order of its keys. */
export function contentText(value: unknown): string {
  return JSON.stringify(value, (_key, part: unknown) =>
    isRecord(part) ? Object.fromEntries(Object.entries(part).sort(([a], [b]) => (a < b ? -1 : 1))) : part,
  );
}

/** Frames of the "drag" pass are graded and answered at this size. */
export const DRAG_PROXY_LONG_EDGE = 640;

/** What tells one output of the colour and the portrait stages from another, by names. */
export interface StageCacheKeyInput {
  /** The decoded pixels; a new decode is another revision. */
  sourceRevision: string;
  /** The frame being graded. */
  width: number;
  height: number;
  rawDecodeRevision: string;
  colorParamsRevision: string;
  aiRecipeRevision: string;
  styleLutRevision: string;
  /** The portrait stages alone depend on the rest. */
  skinMaskRevision: string;
  faceGeomRevision: string;
  retouchModelRevision: string;
  beautyParamsRevision: string;
}

export const colorStageCacheKey = (input: StageCacheKeyInput): string =>
  JSON.stringify([
    input.sourceRevision,
    input.width,
    input.height,
    input.rawDecodeRevision,
    input.colorParamsRevision,
    input.aiRecipeRevision,
    input.styleLutRevision,
  ]);

export const portraitStageCacheKey = (input: StageCacheKeyInput): string =>
  JSON.stringify([
    colorStageCacheKey(input),
    input.skinMaskRevision,
    input.faceGeomRevision,
    input.retouchModelRevision,
    input.beautyParamsRevision,
  ]);

/** What the last render took from the stage cache. */
export interface PreviewStageReport {
  colorCacheHit: boolean;
  portraitCacheHit: boolean;
  skippedColor: boolean;
  skippedBeauty: boolean;
}

/** The record of the last whole render, of a preview or an export. Times in ms. */
export interface GradeToRgbaMetrics
  extends ColorGradeMetrics, Pick<PreviewStageReport, 'skippedColor' | 'skippedBeauty'> {
  width: number;
  height: number;
  retouchMs: number;
  faceFixMs: number;
  neckMs: number;
  whitenMs: number;
  reshapeMs: number;
  bodyMs: number;
  clothingMs: number;
  imageMs: number;
  localMs: number;
  rgbaLoopMs: number;
  totalMs: number;
  /** The conversion to 8 bits ran in its worker thread. */
  rgbaOffMain: boolean;
}
