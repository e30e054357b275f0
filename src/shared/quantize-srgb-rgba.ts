/**
 * The one conversion of the pipeline's float sRGB samples to the 8-bit RGBA of screens and files.
 * A clamped array rounds to the nearest whole number, halves to the even one, and clamps the rest.
 */
export function quantizeSrgbF32ToRgba8(
  rgb: Float32Array,
  width: number,
  height: number,
  rgba = new Uint8ClampedArray(width * height * 4),
): Uint8ClampedArray<ArrayBuffer> {
  const pixels = width * height;
  for (let pixel = 0, from = 0, to = 0; pixel < pixels; pixel++, from += 3, to += 4) {
    rgba[to] = rgb[from] * 255;
    rgba[to + 1] = rgb[from + 1] * 255;
    rgba[to + 2] = rgb[from + 2] * 255;
    rgba[to + 3] = 255;
  }
  return rgba;
}
