import type { LocalMaskOverlay } from '../../stores/editor/state';

/** The red of the mask's tint, and how much of it a full mask shows. */
const TINT = { red: 229, green: 72, blue: 77, opacity: 0.45 };

export function paintPixels(canvas: HTMLCanvasElement, image: ImageData, alpha = false) {
  // Assigning a size clears the canvas, even when it is the same one.
  if (canvas.width !== image.width) canvas.width = image.width;
  if (canvas.height !== image.height) canvas.height = image.height;
  canvas.getContext('2d', { alpha, colorSpace: 'srgb' })!.putImageData(image, 0, 0);
}

export function tintImage({ width, height, pixels }: LocalMaskOverlay): ImageData {
  const image = new ImageData(width, height);
  const color = (TINT.blue << 16) | (TINT.green << 8) | TINT.red;
  const tints = Uint32Array.from(
    { length: 256 },
    (_, value) => color | (Math.round(value * TINT.opacity) << 24),
  );
  const rgba = new Uint32Array(image.data.buffer);
  for (let i = 0; i < rgba.length; i++) rgba[i] = tints[pixels[i]]!;
  return image;
}
