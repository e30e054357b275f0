import type { DecodedPreview, DecodedPreviewKeyInput } from '#shared/decode-types';
import type { RawDecodeOptions } from '#shared/editor-types';
import { isRawFile } from '#shared/photo-files';

/** Whole float frames of up to 128 MB, so only a few; the machine's memory decides how many. */
const DEFAULT_MAX_ENTRIES = 2;

let maxEntries = DEFAULT_MAX_ENTRIES;

interface Entry {
  /** Of what was asked for, and of what came. */
  keys: readonly string[];
  sourcePath: string;
  decoded: DecodedPreview;
  /** Decoded before anyone opened it: one such photo has a place beside the others. */
  ahead: boolean;
}

/** Least recently used first. */
let entries: Entry[] = [];

/** The choices count only where they can change the picture: that of a camera may have to be developed after all. */
export function decodedPreviewCacheKey(input: DecodedPreviewKeyInput): string {
  const { rawSource, lensCorrect, denoiseMode, rawWbMode, wbTemperature, wbTint } = input;
  const choices = [rawSource, lensCorrect, denoiseMode, rawWbMode, wbTemperature, wbTint];
  const raw = isRawFile(input.sourcePath) && choices;
  return JSON.stringify([input.sourcePath, input.longEdge, input.fileTag, raw]);
}

/**
 * How the photo was really decoded: with too small a picture of its camera, it has been developed; that picture stands
 * for sensor data that can't be read.
 */
export const decodedWith = <Asked extends RawDecodeOptions>(
  asked: Asked,
  { raw }: Pick<DecodedPreview, 'raw'>,
): Asked =>
  raw?.decodeSource === 'libraw'
    ? { ...asked, rawSource: 'libraw', rawWbMode: raw.wbMode }
    : { ...asked, ...(raw && { rawSource: raw.decodeSource }) };

function find(input: DecodedPreviewKeyInput) {
  const key = decodedPreviewCacheKey(input);
  return entries.find(({ keys }) => keys.includes(key));
}

export const hasCachedDecodedPreview = (input: DecodedPreviewKeyInput) => find(input) !== undefined;

/** A copy, which the caller may change; who only reads takes the cached frame itself, and no fresh memory. */
export function getCachedDecodedPreview(
  input: DecodedPreviewKeyInput,
  { readOnly = false } = {},
): DecodedPreview | null {
  const entry = find(input);
  if (!entry) return null;
  const { decoded } = entry;
  keep({ ...entry, ahead: false }, (other) => other === entry);
  return readOnly ? decoded : { ...decoded, rgb: decoded.rgb.slice() };
}

export function setCachedDecodedPreview(
  input: DecodedPreviewKeyInput,
  decoded: DecodedPreview,
  { ahead = false } = {},
): void {
  const keys = [input, decodedWith(input, decoded)].map(decodedPreviewCacheKey);
  keep(
    { keys, sourcePath: input.sourcePath, decoded, ahead },
    (other) => other.keys.some((key) => keys.includes(key)) || (ahead && other.ahead),
  );
}

export function dropDecodedPreviewsForSourcePath(sourcePath: string): void {
  entries = entries.filter((entry) => entry.sourcePath !== sourcePath);
}

export const clearDecodedPreviewCache = () => void (entries = []);

/** Null for the default. */
export function configureDecodedPreviewCacheMaxEntries(count: number | null): void {
  maxEntries = count ?? DEFAULT_MAX_ENTRIES;
  evict();
}

function keep(entry: Entry, replaces: (other: Entry) => boolean): void {
  entries = [...entries.filter((other) => !replaces(other)), entry];
  evict();
}

function evict(): void {
  const opened = entries.filter(({ ahead }) => !ahead);
  const surplus = opened.slice(0, Math.max(0, opened.length - maxEntries));
  entries = entries.filter((entry) => !surplus.includes(entry));
}
