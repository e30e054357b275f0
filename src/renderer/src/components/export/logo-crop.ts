import { clamp } from '#shared/clamp';
import type { CropRect } from '#shared/editor-types';
import type { Size } from '#shared/rect';
import type { CropCorner } from '../../lib/crop-drag';

/** Of the logo, on each side. */
const FIRST_INSET = 0.08;

/** All in fractions of the logo, `smallest` too. */
export function startLogoCrop(smallest: Size): CropRect {
  const width = Math.max(smallest.width, 1 - 2 * FIRST_INSET);
  const height = Math.max(smallest.height, 1 - 2 * FIRST_INSET);
  return {
    x: Math.min(FIRST_INSET, 1 - width),
    y: Math.min(FIRST_INSET, 1 - height),
    width,
    height,
  };
}

/** The corner opposite the dragged one stays where it is. */
export function resizeLogoCrop(
  mode: 'move' | CropCorner,
  start: CropRect,
  dx: number,
  dy: number,
  smallest: Size,
): CropRect {
  const across = moveEdges(start.x, start.width, dx, smallest.width, sideOf(mode, 'w'));
  const down = moveEdges(start.y, start.height, dy, smallest.height, sideOf(mode, 'n'));
  return { x: across.from, y: down.from, width: across.length, height: down.length };
}

type Side = 'first' | 'last' | 'both';
const sideOf = (mode: 'move' | CropCorner, first: string): Side =>
  mode === 'move' ? 'both' : mode.includes(first) ? 'first' : 'last';

function moveEdges(from: number, length: number, way: number, smallest: number, side: Side) {
  const to = from + length;
  if (side === 'both') return { from: clamp(from + way, 0, 1 - length), length };
  if (side === 'last') return { from, length: clamp(length + way, smallest, 1 - from) };
  const start = clamp(from + way, 0, to - smallest);
  return { from: start, length: to - start };
}
