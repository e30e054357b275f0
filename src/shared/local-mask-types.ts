import type { FaceGeom } from './face-geom';
import type { MattePlane } from './matte-types';

/** What the masks of local layers are computed from; null is not there yet. */
export interface LocalMaskSources {
  personMask: MattePlane | null;
  skyMatte: MattePlane | null;
  skinAlpha: MattePlane | null;
  faceGeoms?: FaceGeom[];
  /** Computed masks of "sam" layers, by their `maskArtifactId`. */
  artifacts?: Record<string, MattePlane>;
}

export type MaskPreviewResult =
  | {
      status: 'ready';
      width: number;
      height: number;
      /** One byte a pixel, row by row. */
      pixels: Uint8Array;
    }
  /** "unavailable": a model or the analysis of the photo is missing so far. */
  | { status: 'unavailable' | 'error'; error?: string };

/** The colour at one point of the open photo. */
export interface SessionPixelSample {
  /** Degrees, 0 to 360. */
  hue: number;
  /** These three 0..1. */
  sat: number;
  val: number;
  luma: number;
}
