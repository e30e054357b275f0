/** One face on the unedited preview, normalised to it (x right, y down); values may lie outside 0..1. */
export interface FaceGeom {
  /** Middle of the landmarks' x span. */
  centerX: number;
  /** The chin point's y, clamped into 0..1. */
  chinY: number;
  /** Width of the landmarks' x span, at least 0.001. */
  width: number;
  /** (x, y) pairs in the face mesh's order; below 468 pairs the pixel stages skip the face. */
  landmarks: Float32Array;
}

/** Normalised to the image: 0 and 1 are its edges. */
export interface NormRect {
  left: number;
  top: number;
  right: number;
  bottom: number;
}
