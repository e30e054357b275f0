import { clamp } from './clamp';

/**
 * A small RGBA frame in three eighths of its bytes: the brightness of each pixel, then the two colour differences
 * of each square of four. Frames that follow the hand cross the bridge like this: their way takes longer than
 * their rendering, and the eye sees colour less finely than brightness.
 */
export type PackedFrame = Uint8Array<ArrayBuffer>;

type Rgba = Uint8ClampedArray<ArrayBuffer>;

/** A row or column that is left over makes a square with itself. */
const half = (side: number) => (side + 1) >> 1;

export const packedLength = (width: number, height: number) =>
  width * height + 2 * half(width) * half(height);

/** `into` has the packed length. */
export function packFrame(
  rgba: Rgba,
  width: number,
  height: number,
  into: PackedFrame = new Uint8Array(packedLength(width, height)),
): PackedFrame {
  let reds = width * height;
  let blues = reds + half(width) * half(height);
  let red = 0;
  let blue = 0;
  const add = (pixel: number) => {
    const r = rgba[4 * pixel];
    const b = rgba[4 * pixel + 2];
    const light = (77 * r + 150 * rgba[4 * pixel + 1] + 29 * b + 128) >> 8;
    into[pixel] = light;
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
      into[reds++] = 128 + ((183 * red + 512) >> 10);
      into[blues++] = 128 + ((144 * blue + 512) >> 10);
    }
  }
  return into;
}

/** What a channel comes to; the index is 256 more than its value. */
const clamped = Uint8Array.from({ length: 768 }, (_, index) => clamp(index - 256, 0, 255));

export function unpackFrame(packed: PackedFrame, width: number, height: number, into: Rgba): Rgba {
  const pixels = new Uint32Array(into.buffer, into.byteOffset, width * height);
  let reds = width * height;
  let blues = reds + half(width) * half(height);
  let moreRed = 0;
  let moreGreen = 0;
  let moreBlue = 0;
  const put = (pixel: number) => {
    const light = packed[pixel];
    pixels[pixel] =
      clamped[light + moreRed] |
      (clamped[light + moreGreen] << 8) |
      (clamped[light + moreBlue] << 16) |
      0xff000000;
  };
  for (let y = 0; y < height; y += 2) {
    const below = y + 1 < height ? width : 0;
    for (let x = 0; x < width; x += 2) {
      const beside = x + 1 < width ? 1 : 0;
      const pixel = y * width + x;
      const red = packed[reds++] - 128;
      const blue = packed[blues++] - 128;
      moreRed = 256 + ((359 * red + 128) >> 8);
      moreGreen = 256 - ((183 * red + 88 * blue + 128) >> 8);
      moreBlue = 256 + ((454 * blue + 128) >> 8);
      put(pixel);
      put(pixel + beside);
      put(pixel + below);
      put(pixel + below + beside);
    }
  }
  return into;
}
