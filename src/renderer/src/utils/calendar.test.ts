/*
 * Checks the month grid at its awkward edges, then the marks of a range and the arithmetic on
 * days.
 */
import { expect, test } from 'vitest';
import { addMonths, buildMonthCells, dayOf } from './calendar';

/**
 * Months count from 1 here but from 0 in `Date`; the two empty texts mean that no range is chosen.
 */
const cells = (year: number, month: number) => buildMonthCells(new Date(year, month - 1, 1), '', '');

test.each([
  // A February of four whole weeks, a long month that begins on a Saturday, and both ends of a year.
  [2026, 2, '2026-02-01', '2026-03-14', 28],
  [2026, 8, '2026-07-26', '2026-09-05', 31],
  [2026, 1, '2025-12-28', '2026-02-07', 31],
  [2026, 12, '2026-11-29', '2027-01-09', 31],
])('the grid of %i-%i', (year, month, first, last, days) => {
  const grid = cells(year, month);
  expect([grid.length, grid[0].ymd, grid[41].ymd]).toEqual([42, first, last]);
  expect(grid.filter(({ inMonth }) => inMonth)).toHaveLength(days);
});

test('a range of one day has nothing between its ends; months go on past a year’s end', () => {
  const day = buildMonthCells(new Date(2026, 4, 1), '2026-05-07', '2026-05-07');
  expect(day.filter(({ isStart, isEnd }) => isStart && isEnd)).toHaveLength(1);
  expect(day.some(({ inRange }) => inRange)).toBe(false);
  // The day is dropped before counting: keeping the 31 would run past February into March.
  expect(addMonths(new Date(2026, 11, 31), 2)).toEqual(new Date(2027, 1, 1));
  // `Date` turns 30 February into 2 March, whose text differs from the one given, hence null.
  expect([dayOf('2026-02-30'), dayOf('')]).toEqual([null, null]);
});
