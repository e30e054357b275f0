import { clamp } from './clamp';
import type { MattePlane } from './matte-types';

/** Between the centres of its cells; beyond the outermost ones their values go on. */
export function planeValueAt({ data, width, height }: MattePlane, x: number, y: number): number {
  const column = clamp(x * width - 0.5, 0, width - 1);
  const row = clamp(y * height - 0.5, 0, height - 1);
  const left = Math.floor(column);
  const top = Math.floor(row);
  const right = Math.min(left + 1, width - 1);
  const across = (start: number) =>
    data[start + left] + (data[start + right] - data[start + left]) * (column - left);
  const above = across(top * width);
  return above + (across(Math.min(top + 1, height - 1) * width) - above) * (row - top);
}
