import { clamp } from '#shared/clamp';

/** In CSS pixels. */
export const CELL_SIZE = 72;
const CELL_GAP = 6;
export const CELL_STRIDE = CELL_SIZE + CELL_GAP;

/** Cells drawn beyond the visible ones on each side. */
const OVERSCAN = 10;
const UNMEASURED_WIDTH = 800;
const WHEEL_LINE = 16;

export const trackWidth = (count: number) => Math.max(0, count * CELL_STRIDE - CELL_GAP);

export const firstDrawnCell = (scrollLeft: number) =>
  Math.max(0, Math.floor(scrollLeft / CELL_STRIDE) - OVERSCAN);

export const drawnCellCount = (width: number) =>
  Math.ceil((width || UNMEASURED_WIDTH) / CELL_STRIDE) + 1 + 2 * OVERSCAN;

/** The boundary between cells that is nearest to a place on the track. */
export const slotAt = (x: number, count: number) => clamp(Math.round(x / CELL_STRIDE), 0, count);

interface Scroller {
  scrollLeft: number;
  scrollWidth: number;
  clientWidth: number;
}

/** Where the strip scrolls to for a turn of the wheel; null when the turn is not its own. */
export function wheelTarget(
  { scrollLeft, scrollWidth, clientWidth }: Scroller,
  { deltaX, deltaY, deltaMode }: Pick<WheelEvent, 'deltaX' | 'deltaY' | 'deltaMode'>,
): number | null {
  if (deltaY === 0 || Math.abs(deltaX) > Math.abs(deltaY)) return null;
  const unit = [1, WHEEL_LINE, clientWidth][deltaMode] ?? 1;
  const target = clamp(scrollLeft + deltaY * unit, 0, Math.max(0, scrollWidth - clientWidth));
  return target === scrollLeft ? null : target;
}

/** The smallest scroll that shows the whole cell. */
export function scrollToShow(
  index: number,
  { scrollLeft, clientWidth }: Omit<Scroller, 'scrollWidth'>,
): number {
  const left = index * CELL_STRIDE;
  if (left < scrollLeft) return left;
  return Math.max(scrollLeft, left + CELL_SIZE - clientWidth);
}
