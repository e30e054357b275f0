import { addDays, dayOf, ymdOf } from '../../utils/calendar';

/** Today and tomorrow. */
export function defaultActivityRange(now = new Date()) {
  return { start: ymdOf(now), end: ymdOf(addDays(now, 1)) };
}

/** The day as the service has written it, whatever its time and offset. */
export function dateInputFromApi(text: string): string {
  const written = text.trim();
  if (/^\d{4}-\d{2}-\d{2}/.test(written)) return written.slice(0, 10);
  const date = new Date(written);
  return written && !Number.isNaN(date.getTime()) ? ymdOf(date) : '';
}

/** The first or the last second of a local day. */
export function dateToIso(ymd: string, end: 'start' | 'end'): string | null {
  const day = dayOf(ymd);
  if (day && end === 'end') day.setHours(23, 59, 59);
  return day && day.toISOString();
}
