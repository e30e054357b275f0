import type { Rotation } from './editor-types';
import type { Point } from './rect';

/** What undoes a turn. */
export const turnBack = (turn: Rotation) => ((360 - turn) % 360) as Rotation;

/** Where a place of a picture lies once that is turned clockwise. Normalised to the picture, before as after. */
export function turnPoint({ x, y }: Point, turn: Rotation): Point {
  if (turn === 90) return { x: 1 - y, y: x };
  if (turn === 180) return { x: 1 - x, y: 1 - y };
  return turn === 270 ? { x: y, y: 1 - x } : { x, y };
}
