/**
 * A small RGBA frame in three eighths of its bytes: the brightness of each pixel, then the two colour differences
 * of each square of four. Frames that follow the hand cross the bridge like this: their way takes longer than
 * their rendering, and the eye sees colour less finely than brightness.
 */
export type PackedFrame = Uint8Array<ArrayBuffer>;

type Rgba = Uint8ClampedArray<ArrayBuffer>;

/** A row or column that is left over makes a square with itself. */
const half = (side: number) => (side + 1) >> 1;

export function packFrame(rgba: Rgba, width: number, height: number): PackedFrame {
  const squares = half(width) * half(height);
  const packed = new Uint8Array(width * height + 2 * squares);
  let reds = width * height;
  let blues = reds + squares;
  let red = 0;
  let blue = 0;
  const add = (pixel: number) => {
    const r = rgba[4 * pixel]!;
    const b = rgba[4 * pixel + 2]!;
    const light = (77 * r + 150 * rgba[4 * pixel + 1]! + 29 * b + 128) >> 8;
    packed[pixel] = light;
    red += r - light;
    blue += b - light;
  };
  for (let y = 0; y < height; y += 2) {
    const below = y + 1 < height ? width : 0;
    for (let x = 0; x < width; x += 2) {
      const beside = x + 1 < width ? 1 : 0;
      const pixel = y * width + x;
      red = 0;
      blue = 0;
      add(pixel);
      add(pixel + beside);
      add(pixel + below);
      add(pixel + below + beside);
      packed[reds++] = 128 + ((183 * red + 512) >> 10);
      packed[blues++] = 128 + ((144 * blue + 512) >> 10);
    }
  }
  return packed;
}

/** What a channel comes to; the index is 256 more than its value. */
const clamped = Uint8Array.from({ length: 768 }, (_, index) => Math.min(255, Math.max(0, index - 256)));

export function unpackFrame(packed: PackedFrame, width: number, height: number, into: Rgba): Rgba {
  const pixels = new Uint32Array(into.buffer, into.byteOffset, width * height);
  const reds = width * height;
  const blues = reds + half(width) * half(height);
  for (let y = 0, pixel = 0; y < height; y++) {
    const row = (y >> 1) * half(width);
    for (let x = 0; x < width; x++, pixel++) {
      const light = packed[pixel]! + 256;
      const red = packed[reds + row + (x >> 1)]! - 128;
      const blue = packed[blues + row + (x >> 1)]! - 128;
      pixels[pixel] =
        clamped[light + ((359 * red + 128) >> 8)]! |
        (clamped[light - ((183 * red + 88 * blue + 128) >> 8)]! << 8) |
        (clamped[light + ((454 * blue + 128) >> 8)]! << 16) |
        0xff000000;
    }
  }
  return into;
}
