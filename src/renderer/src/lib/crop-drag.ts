import { clamp } from '#shared/clamp';
import type { CropRect } from '#shared/editor-types';

/** The smallest side that a corner drag leaves, as a fraction of the frame. */
export const MIN_CROP_SIZE = 0.05;

export type CropCorner = 'nw' | 'ne' | 'sw' | 'se';

/** `dx` and `dy` are the pointer's way since the start, as fractions of the frame. */
export function computeNextCropRect(
  mode: 'move' | CropCorner,
  start: CropRect,
  dx: number,
  dy: number,
  lockedRatio: number | null,
  frameWidth: number,
  frameHeight: number,
): CropRect {
  if (mode === 'move') {
    return {
      ...start,
      x: clamp(start.x + dx, 0, 1 - start.width),
      y: clamp(start.y + dy, 0, 1 - start.height),
    };
  }

  // The opposite corner stays where it is, and the box on its side of it.
  const fromRight = mode === 'nw' || mode === 'sw';
  const fromBottom = mode === 'nw' || mode === 'ne';
  const right = start.x + start.width;
  const bottom = start.y + start.height;
  const fixedX = fromRight ? right : start.x;
  const fixedY = fromBottom ? bottom : start.y;
  const roomX = fromRight ? fixedX : 1 - fixedX;
  const roomY = fromBottom ? fixedY : 1 - fixedY;

  let width = Math.abs(clamp((fromRight ? start.x : right) + dx, 0, 1) - fixedX);
  let height = Math.abs(clamp((fromBottom ? start.y : bottom) + dy, 0, 1) - fixedY);

  if (lockedRatio && lockedRatio > 0 && frameWidth > 0 && frameHeight > 0) {
    const ratio = (lockedRatio * frameHeight) / frameWidth;
    // By how much the box changes: where both sides do alike, nothing jumps from one to the other.
    if (Math.abs(dx) * start.height >= Math.abs(dy) * start.width) height = width / ratio;
    else width = height * ratio;
    const shrink = Math.min(1, share(roomX, width), share(roomY, height));
    width *= shrink;
    height *= shrink;
  }

  width = clamp(width, MIN_CROP_SIZE, Math.max(MIN_CROP_SIZE, roomX));
  height = clamp(height, MIN_CROP_SIZE, Math.max(MIN_CROP_SIZE, roomY));
  return {
    x: fromRight ? fixedX - width : fixedX,
    y: fromBottom ? fixedY - height : fixedY,
    width,
    height,
  };
}

const share = (room: number, size: number) => (room > 0 && size > 0 ? room / size : 1);

/** How far the hand has turned from one angle to the next, in degrees, the short way round. */
export function turnBetween(fromDeg: number, toDeg: number): number {
  return ((((toDeg - fromDeg + 180) % 360) + 360) % 360) - 180;
}
