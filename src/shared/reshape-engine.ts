import type { FaceReshapeKernelId } from './process-params';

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
