/** A picture as the engine's `packPixels` writes it: exact, in about half its bytes. */
export type PackedPixels = Uint8Array<ArrayBuffer>;

const GROUP_PIXELS = 16;
const BYTES_OF_RED_AND_BLUE = 0xff00ff;
const BYTE_OF_GREEN = 0xff00;
const OPAQUE_BLACK = 0xff000000 | 0;

/** Fills `into` with RGBA. Each pixel comes as its difference from the one above, red and blue as that of green. */
export function unpackPixels(
  packed: PackedPixels,
  width: number,
  height: number,
  into: Uint8ClampedArray<ArrayBuffer>,
): Uint8ClampedArray<ArrayBuffer> {
  const pixels = new Int32Array(into.buffer, into.byteOffset, width * height);
  let at = 0;
  for (let row = 0; row < pixels.length; row += width) {
    for (let column = 0; column < width; column += GROUP_PIXELS) {
      const greenBits = packed[at] & 15;
      const redBits = packed[at] >> 4;
      const blueBits = packed[at + 1];
      const greens = at + 2;
      const reds = greens + 2 * greenBits;
      const blues = reds + 2 * redBits;
      at = blues + 2 * blueBits;
      const end = row + Math.min(column + GROUP_PIXELS, width);
      for (let pixel = row + column, i = 0; pixel < end; pixel++, i++) {
        const above = row === 0 ? OPAQUE_BLACK : pixels[pixel - width];
        const green = valueAt(packed, greens, greenBits, i);
        const red = valueAt(packed, reds, redBits, i) + green;
        const blue = valueAt(packed, blues, blueBits, i) + green;
        pixels[pixel] =
          OPAQUE_BLACK |
          (((above & BYTES_OF_RED_AND_BLUE) + ((red & 255) | ((blue & 255) << 16))) & BYTES_OF_RED_AND_BLUE) |
          ((above + (green << 8)) & BYTE_OF_GREEN);
      }
    }
  }
  return into;
}

/** A small number stands for a small difference of either sign. */
function valueAt(packed: PackedPixels, start: number, bits: number, index: number): number {
  const bit = index * bits;
  const byte = start + (bit >> 3);
  const folded = ((packed[byte] | (packed[byte + 1] << 8)) >> (bit & 7)) & ((1 << bits) - 1);
  return (folded >> 1) ^ -(folded & 1);
}
