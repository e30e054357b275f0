import type { Rect } from '#shared/rect';
import type { LocalMaskOverlay } from '../../stores/editor/state';

/** The red of the mask's tint, and how much of it a full mask shows. */
const TINT = { red: 229, green: 72, blue: 77, opacity: 0.45 };

export function paintPixels(canvas: HTMLCanvasElement, image: ImageData) {
  // Assigning a size clears the canvas, even when it is the same one.
  if (canvas.width !== image.width) canvas.width = image.width;
  if (canvas.height !== image.height) canvas.height = image.height;
  canvas.getContext('2d', { alpha: false, colorSpace: 'srgb' })!.putImageData(image, 0, 0);
}

const TINTS = Uint32Array.from(
  { length: 256 },
  (_, value) => (TINT.blue << 16) | (TINT.green << 8) | TINT.red | (Math.round(value * TINT.opacity) << 24),
);

/** The tint of a part of the mask. `cellAt` tells which cell shows in each place, when those are others. */
export function tintImage({ width, pixels }: LocalMaskOverlay, part: Rect, cellAt?: Int32Array): ImageData {
  const image = new ImageData(part.width, part.height);
  const rgba = new Uint32Array(image.data.buffer);
  for (let row = 0, at = 0; row < part.height; row++) {
    const start = (part.y + row) * width + part.x;
    for (let column = 0; column < part.width; column++)
      rgba[at++] = TINTS[pixels[cellAt ? cellAt[start + column] : start + column]];
  }
  return image;
}
