/** Days are texts such as 2026-05-01, in the local calendar: their order as texts is that in time. */

export interface DayCell {
  ymd: string;
  day: number;
  /** False for the days around the month that fill its grid. */
  inMonth: boolean;
  isStart: boolean;
  isEnd: boolean;
  /** Strictly between both. */
  inRange: boolean;
  isToday: boolean;
}

const twoDigits = (number: number) => String(number).padStart(2, '0');

export const ymdOf = (date: Date): string =>
  [
    String(date.getFullYear()).padStart(4, '0'),
    twoDigits(date.getMonth() + 1),
    twoDigits(date.getDate()),
  ].join('-');

/** Such as 09:05. */
export const clockTimeOf = (date: Date) => `${twoDigits(date.getHours())}:${twoDigits(date.getMinutes())}`;

/** Null for all that is no day. */
export function dayOf(ymd: string): Date | null {
  const parts = /^(\d{4})-(\d{2})-(\d{2})$/.exec(ymd.trim());
  if (!parts) return null;
  const date = new Date(Number(parts[1]), Number(parts[2]) - 1, Number(parts[3]));
  return ymdOf(date) === ymd.trim() ? date : null;
}

export const addDays = (date: Date, days: number) =>
  new Date(date.getFullYear(), date.getMonth(), date.getDate() + days);

/** The first day of the month that lies so many months on. */
export const addMonths = (date: Date, months: number) =>
  new Date(date.getFullYear(), date.getMonth() + months, 1);

/** Six weeks, beginning on Sundays. */
export function buildMonthCells(month: Date, start: string, end: string, today = new Date()): DayCell[] {
  const first = addMonths(month, 0);
  const todayYmd = ymdOf(today);
  return Array.from({ length: 42 }, (_, position) => {
    const date = addDays(first, position - first.getDay());
    const ymd = ymdOf(date);
    return {
      ymd,
      day: date.getDate(),
      inMonth: date.getMonth() === first.getMonth(),
      isStart: ymd === start,
      isEnd: ymd === end,
      inRange: start !== '' && end !== '' && start < ymd && ymd < end,
      isToday: ymd === todayYmd,
    };
  });
}
