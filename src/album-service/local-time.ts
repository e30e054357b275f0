const twoDigits = (number: number) => String(Math.trunc(number)).padStart(2, '0');

/** With this computer's offset, since clients take the day from the text as it is written. */
export function localTimeText(text: string): string {
  const time = new Date(text);
  if (Number.isNaN(time.getTime())) return text;
  const minutes = -time.getTimezoneOffset();
  const offset = `${twoDigits(Math.abs(minutes) / 60)}:${twoDigits(Math.abs(minutes) % 60)}`;
  const local = new Date(time.getTime() + minutes * 60_000).toISOString().slice(0, 19);
  return `${local}${minutes < 0 ? '-' : '+'}${offset}`;
}
