import type { AffineMap } from '#shared/affine-map';
import type { ColorGradeOptions } from '#shared/color-grade-types';
import type { Findings } from '#shared/findings';
import type { RgbFrame } from '#shared/pixel-frames';
import type { PreviewPass } from '#shared/portrait-geometry-protocol';
import type { GradeToRgbaMetrics, PreviewStageName } from '#shared/preview-stage';
import type { ProcessParams } from '#shared/process-params';
import type { ReshapeEngineBinding } from '#shared/reshape-engine';
import type { Carry, Warp } from './carry';

/** What a render knows of its picture beside the pixels; a stage that misses its part leaves the picture as is. */
export interface RenderContext extends ColorGradeOptions {
  pass?: PreviewPass;
  reshapeEngine?: ReshapeEngineBinding | null;
  /** On the whole photo. To where they lie by now, `carry` takes them; from there, `photoToBuffer`. */
  findings: Findings;
  carry: Carry;
  /** From fractions of the whole photo to the buffer's pixels, whatever part of it the buffer shows. */
  photoToBuffer: AffineMap;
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
  rgb?: Float32Array;
  pixels?: Uint8ClampedArray<ArrayBuffer>;
  /** When things are no longer where they were: the findings follow, for all later stages. */
  warp?: Warp;
  metrics?: Partial<GradeToRgbaMetrics>;
  /** For the user, when a part of the edit could not be applied. */
  warning?: string | null;
}

/** One step of every render, be it for the screen, for a tile or for a file. */
export interface Stage {
  name: PreviewStageName | 'lens';
  /** The parameters that are its own. */
  keys: readonly string[];
  /** Whether these parameters give it nothing to do. */
  isIdle(params: Partial<ProcessParams>): boolean;
  /** What the user is told about a file on which it had work and could do none. */
  notApplied?(params: Partial<ProcessParams>): string;
  run(frame: StageFrame, params: Partial<ProcessParams>, context: RenderContext): Promise<StageResult>;
}

/** The run of a stage whose model the application doesn't have: the picture stays as it is. */
export const withoutModel: Stage['run'] = async () => ({});
