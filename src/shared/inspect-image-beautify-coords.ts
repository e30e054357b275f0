// Only callers from outside the application use this module.

import { inspectClothingNeedsFullFrame } from './inspect-clothing-coords';
import { viewportHitsMaskSupport, type MaskView } from './inspect-mask-support';
import type { MattePlane } from './matte-types';
import { clamp } from './clamp';

/** Of a soft person mask: from here on a place shows nothing of the background. */
const ALL_PERSON = 0.98;

/** No background can be seen in the viewport. */
export function viewportInsidePersonCore({
  viewport: { x, y, width, height },
  personMask: mask,
  frameWidth,
  frameHeight,
}: MaskView & { personMask: MattePlane }): boolean {
  // Between two cells the mask is mixed from both.
  const cells = (start: number, length: number, frame: number, count: number) =>
    [Math.floor((start / frame) * count - 0.5), Math.ceil(((start + length) / frame) * count - 0.5)].map(
      (cell) => clamp(cell, 0, count - 1),
    );
  const [left, right] = cells(x, width, frameWidth, mask.width);
  const [top, bottom] = cells(y, height, frameHeight, mask.height);
  for (let row = top; row <= bottom; row++) {
    for (let column = left; column <= right; column++) {
      if (!(mask.data[row * mask.width + column] >= ALL_PERSON)) return false;
    }
  }
  return true;
}

export const viewportHitsSkySupport = ({ skyMatte, ...view }: MaskView & { skyMatte: MattePlane }): boolean =>
  viewportHitsMaskSupport({ ...view, mask: skyMatte });

/** For the person mask as for the sky's. */
export const inspectImageBeautifyNeedsFullFrame = inspectClothingNeedsFullFrame;
