import type { RawDecodeSource, RawDenoiseMode, RawWbMode } from './editor-types';

export interface RecentPreviewFrame {
  /** R, G, B, A. */
  pixels: Uint8ClampedArray<ArrayBuffer>;
  width: number;
  height: number;
}

/** All that decides what a frame looks like. A photo that isn't RAW has the defaults in the last four. */
export interface RecentPreviewFrameKeyInput {
  photoId: string;
  sourcePath: string;
  mtimeMs: number;
  paramsFingerprint: string;
  geometryFingerprint: string;
  autoColorApplied: boolean;
  cropCommitted: boolean;
  rawSource: RawDecodeSource;
  rawWbMode: RawWbMode;
  lensCorrect: boolean;
  denoiseMode: RawDenoiseMode;
}
