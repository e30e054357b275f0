/** Interleaved sRGB-encoded floats, nominally 0..1, rows from the top. */
export interface RgbFrame {
  rgb: Float32Array;
  width: number;
  height: number;
}

/** A finished picture in the size of its source: opaque 8-bit sRGB, ready for a file. */
export interface FullResFrame {
  width: number;
  height: number;
  /** R, G, B, A. */
  pixels: Uint8ClampedArray<ArrayBuffer>;
  /** One text for each effect that was asked for and could not be applied. */
  warnings?: string[];
}
