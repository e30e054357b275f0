import type { MattePlane } from './matte-types';
import type { FaceReshapeGateModeId, FaceReshapeKernelId, FaceReshapeProcessParams } from './process-params';

export const RESHAPE_ENGINE_VERSION = 2;
export const RESHAPE_CALIBRATION_VERSION = '2026-07-d15-s';

/** For edits stored before they named the engine that made them. */
export const LEGACY_RESHAPE_CALIBRATION_VERSION = '2026-07-d14-e';
export const LEGACY_RESHAPE_KERNEL: FaceReshapeKernelId = 'mlsRigid';

/** Which warp an edit was made with, so that it looks the same with a later engine. */
export interface ReshapeEngineBinding {
  kernelId: FaceReshapeKernelId;
  /** A label, compared only for equality. */
  calibrationVersion: string;
  engineVersion: number;
  /** Eight lower-case hexadecimal digits over the global sliders. */
  controlFieldHash?: string | null;
}

/** How dense the warp's grid is: for drag frames, for settled frames, for files. */
export type ReshapePreviewLod = 'drag' | 'preview' | 'quality';

export interface FaceReshapeOptions {
  /** "quality" when absent. */
  reshapePreviewLod?: ReshapePreviewLod;
  /** Softens the sliders where several or tilted faces would suffer; on unless false. */
  multiFaceGuards?: boolean;
  /** Keeps each face's warp out of its neighbours; on unless false. */
  ownershipCompose?: boolean;
  /** The faces to warp: every face when absent, none for [-1]. */
  faceIndices?: number[];
  /** A face without an entry takes the call's own sliders. */
  paramsByFaceIndex?: FaceReshapeProcessParams[];
  reshapeKernel?: FaceReshapeKernelId;
  reshapeGateMode?: FaceReshapeGateModeId;
  /** Replays the calibration of edits that named no engine. */
  reshapeEvalLegacy?: boolean;
  /** 1 when absent. */
  softRadiusScale?: number;
  personMask?: MattePlane;
  /** Guides the warp at neck and collar; never a pixel mask. */
  skinAlpha?: MattePlane;
  reshapeVacancyFill?: boolean;
  debugVacancyFill?: boolean;
}

export interface FaceReshapePerfReport {
  lod: ReshapePreviewLod;
  /** Vertices per side of the warp's grid. */
  grid: number;
  prepareMs: number;
  applyMs: number;
  /** Whether the warp was planned by an earlier call. */
  cacheHit: boolean;
}
