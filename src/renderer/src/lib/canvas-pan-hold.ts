/** How long a press must rest before it takes hold of the picture, so that clicks stay free for tools. */
export const CANVAS_PAN_LONG_PRESS_MS = 250;
/**
 * Measured as a radius around the point of the press; a move of exactly this length still rests.
 */
export const CANVAS_PAN_HOLD_SLOP_PX = 8;

export type CanvasPanHoldState =
  { phase: 'idle' } | { phase: 'holding'; x: number; y: number } | { phase: 'panning' };

export type CanvasPanHoldEvent =
  | { type: 'down'; x: number; y: number }
  | { type: 'move'; x: number; y: number }
  | { type: 'hold-elapsed' }
  | { type: 'up' };

export function canvasPanMovedPastSlop(
  originX: number,
  originY: number,
  x: number,
  y: number,
  slopPx = CANVAS_PAN_HOLD_SLOP_PX,
): boolean {
  // Comparing squares saves the root: a move by 4 and 5 gives 41, which is not above 64.
  return (x - originX) ** 2 + (y - originY) ** 2 > slopPx ** 2;
}

/**
 * Holds no timer itself: the caller has to send "hold-elapsed" when the press has lasted long
 * enough.
 */
export function reduceCanvasPanHold(
  state: CanvasPanHoldState,
  event: CanvasPanHoldEvent,
): CanvasPanHoldState {
  if (event.type === 'down') return { phase: 'holding', x: event.x, y: event.y };
  if (event.type === 'up') return { phase: 'idle' };
  // A timer that fires late in "idle" is ignored, and "panning" lasts through moves until "up".
  if (state.phase !== 'holding') return state;
  if (event.type === 'hold-elapsed') return { phase: 'panning' };
  // The origin stays at the press, so small moves add up.
  return canvasPanMovedPastSlop(state.x, state.y, event.x, event.y) ? { phase: 'idle' } : state;
}
