/*
 * Checks the film strip's scroll and drawing arithmetic on a view of 300 pixels over 1000, which
 * can scroll to 700 at most.
 */
import { expect, test } from 'vitest';
import { drawnCellCount, firstDrawnCell, scrollToShow, wheelTarget } from './strip-layout';

const scroller = { scrollLeft: 100, scrollWidth: 1000, clientWidth: 300 };
const wheel = (deltaY: number, more = {}) =>
  wheelTarget(scroller, { deltaX: 0, deltaY, deltaMode: 0, ...more });

test('the wheel moves the strip, and is left to the page where the strip has an end', () => {
  // Three lines of 16 pixels: 100 + 48 = 148.
  expect(wheel(3, { deltaMode: 1 })).toBe(148);
  expect(wheel(1, { deltaMode: 2 })).toBe(400);
  expect(wheel(5000)).toBe(700);
  expect(wheel(10, { deltaX: 20 }), 'a sideways turn scrolls by itself').toBeNull();
  expect(wheelTarget({ ...scroller, scrollLeft: 700 }, { deltaX: 0, deltaY: 10, deltaMode: 0 })).toBeNull();
});

test('a photo comes into view by the shortest way, and only cells near the view are drawn', () => {
  // Cell 3 (234 to 306) is already in view; cell 9 ends at 774, and 774 - 300 = 474.
  expect([0, 3, 9].map((index) => scrollToShow(index, scroller))).toEqual([0, 100, 474]);
  expect([firstDrawnCell(0), firstDrawnCell(78 * 500 + 5)]).toEqual([0, 490]);
  expect(drawnCellCount(1600)).toBeLessThan(50);
});
