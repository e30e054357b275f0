import type { CaptureData } from '../editor/decode/capture-data';

/** DateTimeOriginal and its fraction of a second, then the same of the digitisation. */
const TAGS = [
  [0x9003, 0x9291],
  [0x9004, 0x9292],
] as const;

/** When a photo was taken, in ms; undefined where its file doesn't tell. */
export function exposureTime(data: CaptureData | null): number | undefined {
  const text = (tag: number) => data?.exif.find((entry) => entry.tag === tag)?.value.toString('latin1');
  for (const [time, fraction] of TAGS) {
    const parts = /^(\d{4}):(\d\d):(\d\d) (\d\d):(\d\d):(\d\d)/
      .exec(text(time) ?? '')
      ?.slice(1)
      .map(Number);
    if (!parts || parts[0] === 0) continue;
    const [year, month, day, hour, minute, second] = parts;
    const digits = /^\d+/.exec(text(fraction) ?? '')?.[0] ?? '0';
    return new Date(year, month - 1, day, hour, minute, second, 1000 * Number(`0.${digits}`)).getTime();
  }
  return undefined;
}
