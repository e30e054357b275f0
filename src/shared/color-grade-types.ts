import type { AffineMap } from './affine-map';
import type { ColorGradeSafetyProfile } from './auto-color-types';
import type { AiAesthetic } from './layered-color-grade';
import type { MattePlane } from './matte-types';

/** Where a buffer lies in the frame on show: vignette, lens distortion and gradients depend on it. */
export interface FramePlacement {
  frameWidth: number;
  frameHeight: number;
  /** From the buffer's pixels to the frame's. */
  toFrame: AffineMap;
  /**
   * The long edge of the whole picture, in the frame's pixels: the radii of the detail tools are a share of it.
   * Without it the frame is taken for the whole picture.
   */
  sourceLongEdge?: number;
  /** The same in its file's own pixels, where the picture is a smaller decode: above 6000 the radii grow no more. */
  fileLongEdge?: number;
}

/** The same for a buffer that is cut out of the frame: where its first pixel lies. */
export interface PieceOfFrame {
  frameWidth: number;
  frameHeight: number;
  originX: number;
  originY: number;
}

/** How light the large forms of a photo are: two numbers for each cell. */
export interface LargeForms {
  data: Float32Array;
  width: number;
  height: number;
}

export interface ColorGradeOptions {
  safetyProfile?: ColorGradeSafetyProfile;
  aiAesthetic?: AiAesthetic | null;
  /** Keeps a style look off people; it covers the whole photo. */
  personMask?: MattePlane;
  /** From fractions of the whole photo to the buffer's pixels. Without it the buffer shows the whole photo. */
  photoToBuffer?: AffineMap;
  /** Without it the buffer is the frame on show. */
  placement?: FramePlacement;
  /** For clarity. Without them they are found in the buffer. */
  forms?: LargeForms;
  /** False takes the older path, with the frame in bytes between the passes. */
  nativeColorPair?: boolean;
}

/** Times in ms of the colour stage's passes; 0 for one that did not run. */
export interface ColorGradeMetrics {
  processSrgbMs: number;
  cleanPassMs: number;
  postCapsMs: number;
  brightAvoidMs: number;
  styleLutPersonMs: number;
  /** Conversions of the whole frame between float and 8 bits. */
  jsFloatByteRoundtrips: number;
  nativeBufferCopies: number;
}

export interface ColorGradeResult<Into = Float32Array> extends ColorGradeMetrics {
  /** The very buffer that was given if the edit leaves the colours as they are. */
  rgb: Into;
  /** For the user, when a part of the edit could not be applied: its look has gone missing. */
  warning: string | null;
}
