/**
 * Both formatters are built once and shared by all calls; they write local time on a 24-hour
 * clock, with midnight as 00.
 */
const toMinute = new Intl.DateTimeFormat('zh-CN', {
  year: 'numeric',
  month: '2-digit',
  day: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
  hourCycle: 'h23',
});
const toSecond = new Intl.DateTimeFormat('zh-CN', {
  dateStyle: 'short',
  timeStyle: 'medium',
  hourCycle: 'h23',
});

/** 2024/05/01 14:03 */
export const formatDate = (ms: number) => toMinute.format(ms);
/** 2024/5/1 14:03:09 */
export const formatExactDate = (ms: number) => toSecond.format(ms);
