import type { PixelRect } from './preview-inspect-tiles';
import type { Point } from './rect';

/** In pixels of the frame. */
export const MAX_INSPECT_LENS_HALO = 192;

/** The image engine's own figures: how far the corners move at the slider's ends, as a share of their way. */
const SPAN = 0.12;
/** It mixes four pixels in a row for one between them. */
const INTERPOLATION = 2;

/** For the pixel at (x, y), where the lens correction finds what it shows; that may be beyond the frame. */
export function mapLensDestToSource(
  x: number,
  y: number,
  frameWidth: number,
  frameHeight: number,
  strength: number,
): Point {
  const [u, v] = [x - (frameWidth - 1) / 2, y - (frameHeight - 1) / 2];
  const move =
    (SPAN * strength * (u * u + v * v)) / ((frameWidth * frameWidth + frameHeight * frameHeight) / 4);
  return { x: x + move * u, y: y + move * v };
}

interface LensView {
  rect: PixelRect;
  frameWidth: number;
  frameHeight: number;
  strength: number;
}

export const haloForInspectLens = (view: LensView): number =>
  Math.min(MAX_INSPECT_LENS_HALO, neededHalo(view));

export const inspectLensNeedsFullFrame = (view: LensView): boolean =>
  neededHalo(view) > MAX_INSPECT_LENS_HALO;

/** Nothing in a rectangle moves farther out of it than its corners. */
function neededHalo({ rect, frameWidth, frameHeight, strength }: LensView): number {
  if (!strength) return 0;
  const [right, bottom] = [rect.x + rect.width - 1, rect.y + rect.height - 1];
  const beyond = [rect.x, right].flatMap((x) =>
    [rect.y, bottom].flatMap((y) => {
      const from = mapLensDestToSource(x, y, frameWidth, frameHeight, strength);
      return [rect.x - from.x, from.x - right, rect.y - from.y, from.y - bottom];
    }),
  );
  return Math.ceil(Math.max(0, ...beyond)) + INTERPOLATION;
}
