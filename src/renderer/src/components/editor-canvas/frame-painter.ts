import {
  displayedFrame,
  pictureToFrame,
  type AffineMap,
  type DisplayedFrame,
  type Size,
} from '#shared/displayed-frame';
import type { EditGeometry } from '#shared/editor-types';
import type { LocalMaskOverlay } from '../../stores/editor/state';

/** The red of the mask's tint, and how much of it a full mask shows. */
const TINT = { red: 229, green: 72, blue: 77, opacity: 0.45 };

export interface FrameView {
  /** The decoded preview before turn and crop; a drag frame is smaller and still fills the same place. */
  picture: Size;
  /** The crop only when it is to be cut. */
  geometry: EditGeometry;
}

/**
 * Paints frames onto one visible canvas. The last frame stays at hand, so that turning, straightening and
 * cropping it cost no new upload.
 */
export function createFramePainter() {
  const source = document.createElement('canvas');
  const tint = document.createElement('canvas');
  let held: ImageData | null = null;
  let heldMask: LocalMaskOverlay | null = null;

  return function paint(
    target: HTMLCanvasElement,
    image: ImageData,
    { picture, geometry }: FrameView,
    mask: LocalMaskOverlay | null = null,
  ) {
    const frame = displayedFrame(picture, geometry);
    if (isWholePicture(frame) && !mask) {
      resize(target, image);
      contextOf(target).putImageData(image, 0, 0);
      return;
    }

    if (held !== image) {
      resize(source, image);
      contextOf(source).putImageData(image, 0, 0);
      held = image;
    }
    resize(target, paintedSize(frame, image));
    const context = contextOf(target);
    context.resetTransform();
    context.fillStyle = '#000';
    context.fillRect(0, 0, target.width, target.height);
    draw(context, source, pictureToFrame(frame, image, target));

    if (mask && mask.pixels.length === mask.width * mask.height) {
      if (heldMask !== mask) {
        resize(tint, mask);
        tint.getContext('2d')!.putImageData(tintImage(mask), 0, 0);
        heldMask = mask;
      }
      draw(context, tint, pictureToFrame(frame, mask, target));
    }
  };
}

function isWholePicture({ width, height, picture, fromPicture: { a, b, e, f } }: DisplayedFrame) {
  return a === 1 && b === 0 && e === 0 && f === 0 && width === picture.width && height === picture.height;
}

/** The frame in the pixels that the image has, whatever its share of the decoded preview. */
function paintedSize(frame: DisplayedFrame, image: Size): Size {
  return {
    width: Math.max(1, Math.round((frame.width * image.width) / frame.picture.width)),
    height: Math.max(1, Math.round((frame.height * image.height) / frame.picture.height)),
  };
}

function draw(context: CanvasRenderingContext2D, image: HTMLCanvasElement, map: AffineMap) {
  context.setTransform(map);
  context.drawImage(image, 0, 0);
}

/** Assigning a size clears the canvas, even when it is the same one. */
export function resize(canvas: HTMLCanvasElement, { width, height }: Size) {
  if (canvas.width !== width) canvas.width = width;
  if (canvas.height !== height) canvas.height = height;
}

const contextOf = (canvas: HTMLCanvasElement) =>
  canvas.getContext('2d', { alpha: false, colorSpace: 'srgb' })!;

function tintImage({ width, height, pixels }: LocalMaskOverlay): ImageData {
  const image = new ImageData(width, height);
  const alphas = Uint8Array.from({ length: 256 }, (_, value) => Math.round(value * TINT.opacity));
  const color = (TINT.blue << 16) | (TINT.green << 8) | TINT.red;
  const rgba = new Uint32Array(image.data.buffer);
  for (let i = 0; i < rgba.length; i++) rgba[i] = color | (alphas[pixels[i]!]! << 24);
  return image;
}
