import type { ColorGradeMetrics } from './color-grade-types';

/** The steps of a render, in their order. */
export const PREVIEW_STAGES = [
  'color',
  'retouch',
  'faceFix',
  'whiten',
  'reshape',
  'body',
  'clothing',
  'image',
  'local',
  'present',
] as const;
export type PreviewStageName = (typeof PREVIEW_STAGES)[number];

/** Frames of the "drag" pass are graded and answered at this size. */
export const DRAG_PROXY_LONG_EDGE = 640;

/** All that the cached output of the colour and the portrait stages depends on. */
export interface StageCacheKeyInput {
  /** The decoded pixels; a new decode is another revision. */
  sourceRevision: string;
  /** The frame being graded. */
  width: number;
  height: number;
  rawDecodeRevision: string;
  colorParamsRevision: string;
  aiRecipeRevision: string;
  /** With a look in play this covers the person matte too, which keeps the look off people. */
  styleLutRevision: string;
  /** The portrait stages alone depend on the rest. */
  skinMaskRevision: string;
  faceGeomRevision: string;
  retouchModelRevision: string;
  beautyParamsRevision: string;
}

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
