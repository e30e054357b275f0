/*
 * Runs short event sequences through the reducer and compares the phase they end in.
 */
import { expect, test } from 'vitest';
import { type CanvasPanHoldEvent, type CanvasPanHoldState, reduceCanvasPanHold } from './canvas-pan-hold';

const after = (...events: CanvasPanHoldEvent[]) =>
  events.reduce<CanvasPanHoldState>(reduceCanvasPanHold, { phase: 'idle' }).phase;
const down = { type: 'down', x: 0, y: 0 } as const;
const elapsed = { type: 'hold-elapsed' } as const;

test('only a press that rests takes hold of the picture', () => {
  // The way is √41, about 6.4 pixels, and so within the slop of 8.
  expect(after(down, { type: 'move', x: 4, y: 5 }, elapsed)).toBe('panning');
  // Exactly 8 still counts as resting; 9 ends the hold, and the timer then finds nothing to take.
  expect(after(down, { type: 'move', x: 8, y: 0 }, elapsed)).toBe('panning');
  expect(after(down, { type: 'move', x: 9, y: 0 }, elapsed)).toBe('idle');
  expect(after(elapsed)).toBe('idle');
  expect(after(down, elapsed, { type: 'move', x: 90, y: 0 })).toBe('panning');
  expect(after(down, elapsed, { type: 'up' })).toBe('idle');
});
