/*
 * Checks the conversion between the service's timestamps and the days of the date fields,
 * including text that is no date.
 */
import { expect, test } from 'vitest';
import { dateInputFromApi, dateToIso } from './album-days';

test('days stay the ones that the service has written, and go out as local ones', () => {
  expect(dateInputFromApi('2026-07-20T00:00:00+08:00')).toBe('2026-07-20');
  expect(dateInputFromApi(' nonsense ')).toBe('');
  // Months count from 0 here, so 6 is July.
  expect(dateToIso('2026-07-20', 'start')).toBe(new Date(2026, 6, 20).toISOString());
  expect(dateToIso('2026-07-20', 'end')).toBe(new Date(2026, 6, 20, 23, 59, 59).toISOString());
  expect(dateToIso('2026-7-20', 'end')).toBeNull();
});
