import type { AiFailure } from './ai-runtime';
import type { RawDecodeSource } from './editor-types';
import type { ProcessParams } from './process-params';

/** "auto-dominant" guards the band moves of an AI result; a manual edit is graded as it is. */
export type ColorGradeSafetyProfile = 'auto-dominant' | 'manual';

/** The move of the one hue band that dominates a picture. */
export interface DominantColorResult {
  /** One value for each hue band, all 0 but the dominant one's. */
  hslBandSaturation: number[];
  hslBandLightness: number[];
  /** -1 when no band dominates. */
  bandIndex: number;
  /** The band's share of the frame, 0..1. */
  coverage: number;
  /** Below 1 where the colour fills most of the frame and is held back. */
  strength: number;
  /** 0..1 */
  skinFraction: number;
}

/** What is known of the decoded photo; nothing for one that is not RAW. */
export interface AutoColorConditions {
  iso?: number;
  decodeSource?: RawDecodeSource;
  /** Noise reduction that the development has already applied, 0..1. */
  denoiseStrength?: number;
}

export interface AutoColorResult {
  /** Interleaved RGB, 0..1: the preview session grades on it instead of the photo's own decode. */
  basePixels: Float32Array;
  decision: DominantColorResult;
  /** The share of the learned colour in the base, 0..1. */
  lutMixAlpha: number;
}

/** The edit that the AI proposes, with what it saw. */
export interface AutoColorParams
  extends ProcessParams, Pick<DominantColorResult, 'bandIndex' | 'coverage' | 'strength'> {}

export type AutoColorAnswer = { ok: true; params: AutoColorParams } | AiFailure;
