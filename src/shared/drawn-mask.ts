import { clamp } from './clamp';
import type { BrushMask, LinearMask, ManualMask, RadialMask } from './local-adjustment';
import { smoothstep } from './ramps';
import type { Point, Rect, Size } from './rect';

// The page draws what the hand draws; the image engine's `drawStrokes` makes the same of it for the photo.

/** A mask over the whole photo: 0 outside, 255 inside, row by row. */
export interface MaskBytes extends Size {
  pixels: Uint8Array;
}

export type DrawnMask = BrushMask | LinearMask | RadialMask;

export const isDrawnMask = (mask: ManualMask | undefined): mask is DrawnMask =>
  mask?.kind === 'brush' || mask?.kind === 'linear' || mask?.kind === 'radial';

const shorterEdge = ({ width, height }: Size) => Math.min(width, height);

/** What a stroke covers at a distance from its line, in radii: firm inside, soft towards the edge. */
const coverageAt = (distance: number) => 1 - smoothstep(0.5, 1, distance);

/** By the square of the distance. */
const COVERAGE = Uint8Array.from({ length: 1025 }, (_, i) =>
  Math.round(255 * coverageAt(Math.sqrt(i / 1024))),
);

/** One piece of a stroke, from point to point; answers the cells that it may have changed. */
export function drawLine(
  { pixels, width, height }: MaskBytes,
  from: Point,
  to: Point,
  radius: number,
  erase: boolean,
): Rect {
  const reach = radius * shorterEdge({ width, height });
  // Cells count by their centres.
  const [startX, startY] = [from.x * width - 0.5, from.y * height - 0.5];
  const [alongX, alongY] = [(to.x - from.x) * width, (to.y - from.y) * height];
  const length2 = alongX * alongX + alongY * alongY;
  const left = Math.max(0, Math.ceil(startX + Math.min(0, alongX) - reach));
  const top = Math.max(0, Math.ceil(startY + Math.min(0, alongY) - reach));
  const right = Math.min(width, Math.floor(startX + Math.max(0, alongX) + reach) + 1);
  const bottom = Math.min(height, Math.floor(startY + Math.max(0, alongY) + reach) + 1);
  const scale = 1024 / (reach * reach);
  for (let row = top; row < bottom; row++) {
    const y = row - startY;
    for (let column = left, at = row * width + left; column < right; column++, at++) {
      const x = column - startX;
      const share = length2 > 0 ? clamp((x * alongX + y * alongY) / length2, 0, 1) : 0;
      const [aside, above] = [x - share * alongX, y - share * alongY];
      const square = (aside * aside + above * above) * scale;
      if (square >= 1024) continue;
      const covered = COVERAGE[Math.round(square)];
      if (erase) pixels[at] = Math.min(pixels[at], 255 - covered);
      else if (pixels[at] < covered) pixels[at] = covered;
    }
  }
  return { x: left, y: top, width: Math.max(0, right - left), height: Math.max(0, bottom - top) };
}

/** Over whatever the plane held. */
export function drawMask(plane: MaskBytes, mask: DrawnMask) {
  if (mask.kind !== 'brush') return drawGradient(plane, mask);
  plane.pixels.fill(0);
  for (const { points, erase, radius = mask.radius } of mask.strokes) {
    points.forEach((point, index) => drawLine(plane, points[index - 1] ?? point, point, radius, erase));
  }
}

function drawGradient(plane: MaskBytes, mask: LinearMask | RadialMask) {
  const { pixels, width, height } = plane;
  const at = mask.kind === 'linear' ? linearAt(mask, plane) : radialAt(mask, plane);
  for (let row = 0, cell = 0; row < height; row++) {
    for (let column = 0; column < width; column++, cell++)
      pixels[cell] = Math.round(255 * at(column + 0.5, row + 0.5));
  }
}

function linearAt({ x0, y0, x1, y1 }: LinearMask, { width, height }: Size) {
  const [alongX, alongY] = [(x1 - x0) * width, (y1 - y0) * height];
  const length2 = alongX * alongX + alongY * alongY;
  // Without a direction it has no end to be full at.
  if (length2 === 0) return () => 0;
  return (x: number, y: number) =>
    smoothstep(0, 1, ((x - x0 * width) * alongX + (y - y0 * height) * alongY) / length2);
}

function radialAt({ cx, cy, inner, outer }: RadialMask, size: Size) {
  const unit = shorterEdge(size);
  const [centreX, centreY] = [cx * size.width, cy * size.height];
  return (x: number, y: number) =>
    1 - smoothstep(inner * unit, outer * unit, Math.hypot(x - centreX, y - centreY));
}
