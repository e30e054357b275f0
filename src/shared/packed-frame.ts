import { clamp } from './clamp';
import { keepCompiled } from './keep-compiled';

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

/** What a channel comes to; the index is 256 more than its value. */
const clamped = Uint8Array.from({ length: 768 }, (_, index) => clamp(index - 256, 0, 255));

export const unpackFrame = keepCompiled((packed: PackedFrame, width: number, height: number, into: Rgba) => {
  const pixels = new Uint32Array(into.buffer, into.byteOffset, width * height);
  const reds = width * height;
  const blues = reds + half(width) * half(height);
  let moreRed = 0;
  let moreGreen = 0;
  let moreBlue = 0;
  for (let y = 0, pixel = 0; y < height; y++) {
    let square = (y >> 1) * half(width);
    for (let x = 0; x < width; x++, pixel++) {
      if (x % 2 === 0) {
        const red = packed[reds + square] - 128;
        const blue = packed[blues + square++] - 128;
        moreRed = 256 + ((359 * red + 128) >> 8);
        moreGreen = 256 - ((183 * red + 88 * blue + 128) >> 8);
        moreBlue = 256 + ((454 * blue + 128) >> 8);
      }
      const light = packed[pixel];
      pixels[pixel] =
        clamped[light + moreRed] |
        (clamped[light + moreGreen] << 8) |
        (clamped[light + moreBlue] << 16) |
        0xff000000;
    }
  }
  return into;
});
