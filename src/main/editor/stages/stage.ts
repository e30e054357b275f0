import type { BodyPoseGeom } from '#shared/body-pose';
import type { ColorGradeOptions } from '#shared/color-grade-types';
import type { FaceGeom } from '#shared/face-geom';
import type { ClothingMatte, MattePlane, SkinAlphaGridLike } from '#shared/matte-types';
import type { RgbFrame } from '#shared/pixel-frames';
import type { PreviewPass } from '#shared/portrait-geometry-protocol';
import type { GradeToRgbaMetrics } from '#shared/preview-stage';
import type { ProcessParams } from '#shared/process-params';
import type { ReshapeEngineBinding } from '#shared/reshape-engine';

/** What a render knows of its picture beside the pixels; a stage that misses its part leaves the picture as is. */
export interface RenderContext extends ColorGradeOptions {
  pass?: PreviewPass;
  reshapeEngine?: ReshapeEngineBinding | null;
  faceGeoms?: readonly FaceGeom[];
  skinAlpha?: SkinAlphaGridLike | null;
  bodyPose?: BodyPoseGeom | null;
  skyMatte?: MattePlane | null;
  clothingMatte?: ClothingMatte | null;
  /** Ends a render that nobody waits for any more. */
  signal?: AbortSignal;
  /** Gives way to all other work of the machine. */
  background?: boolean;
  /** Memory as large as the stage's frame, which nobody needs any more: fresh memory is dearer than a grade. */
  takeSpare?(frame: Float32Array): Float32Array | undefined;
  /** For the finished pixels of a large picture. Without it they are made apart from the frame's memory. */
  rgba?: Uint8ClampedArray<ArrayBuffer>;
}

export interface StageFrame extends RgbFrame {
  /**
   * Nobody else holds these pixels: they may be written over or handed to another thread. All others are
   * somebody's decode or cache and stay as they are.
   */
  owned: boolean;
}

/** What a stage has changed, and the time it took by the names of the metrics record. */
export interface StageResult {
  /** Absent where it left the picture as it is. */
  rgb?: Float32Array;
  metrics?: Partial<GradeToRgbaMetrics>;
  /** For the user, when a part of the edit could not be applied. */
  warning?: string | null;
  /**
   * For the user, each part of the edit that lacked what it works with. On the screen that is often on its way, in a
   * file it is final. Nothing is lacked where there was nothing to change.
   */
  lacked?: readonly string[];
}

/** What one step of the edit does to pixels, be they for the screen, for a tile or for a file. */
export interface Stage {
  /** How many pixels of the frame it looks beyond the one that it writes; `Infinity` if it needs the whole frame. */
  reach(params: Partial<ProcessParams>, context: RenderContext): number;
  run(frame: StageFrame, params: Partial<ProcessParams>, context: RenderContext): Promise<StageResult>;
}

/** A stage whose model the application doesn't have: the picture stays as it is, and the user is told. */
export const withoutModel = (lacked: (params: Partial<ProcessParams>) => string): Stage => ({
  reach: () => 0,
  run: async (_frame, params) => ({ lacked: [lacked(params)] }),
});
