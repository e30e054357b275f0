import type { BrushStroke, MaskPoint } from '#shared/local-adjustment';
import { clamp } from '#shared/clamp';
import type { Size } from '#shared/rect';

/** How far a stroke's line may lie off the hand's way, in radii. */
const MAX_ASIDE = 0.03;
const DECIMALS = 10_000;

/** Small brushes need points that lie closer. */
const minStep = (radius: number) => Math.min(0.004, radius / 4);

const rounded = ({ x, y }: MaskPoint): MaskPoint => ({
  x: Math.round(clamp(x, 0, 1) * DECIMALS) / DECIMALS,
  y: Math.round(clamp(y, 0, 1) * DECIMALS) / DECIMALS,
});

/** A stroke under the hand. It keeps only the points that its line needs. */
export interface LiveStroke {
  stroke: BrushStroke & { radius: number };
  /** Where the hand has been since the last point but one, which stands for good. */
  passed: readonly MaskPoint[];
}

export function beginStroke(at: MaskPoint, radius: number, erase: boolean): LiveStroke {
  const points = [rounded(at)];
  return { stroke: { erase, radius, points }, passed: [] };
}

/** The same stroke where the hand has hardly moved. */
export function extendStroke(live: LiveStroke, to: MaskPoint, photo: Size): LiveStroke {
  const { stroke, passed } = live;
  const { points, radius } = stroke;
  const last = points.at(-1)!;
  if (Math.hypot(to.x - last.x, to.y - last.y) < minStep(radius) - 1e-9) return live;
  const next = rounded(to);
  const from = points.at(-2);
  const aside = MAX_ASIDE * radius;
  const goesOn = from && passed.every((place) => distanceToLine(place, from, next, photo) <= aside);
  return {
    stroke: { ...stroke, points: goesOn ? points.with(-1, next) : [...points, next] },
    passed: goesOn ? [...passed, next] : [next],
  };
}

/** In fractions of the photo's shorter edge, as radii are. */
function distanceToLine(place: MaskPoint, from: MaskPoint, to: MaskPoint, { width, height }: Size): number {
  const unit = Math.min(width, height);
  const [across, down] = [width / unit, height / unit];
  const [x, y] = [(place.x - from.x) * across, (place.y - from.y) * down];
  const [alongX, alongY] = [(to.x - from.x) * across, (to.y - from.y) * down];
  const length2 = alongX * alongX + alongY * alongY;
  const share = length2 > 0 ? clamp((x * alongX + y * alongY) / length2, 0, 1) : 0;
  return Math.hypot(x - share * alongX, y - share * alongY);
}
