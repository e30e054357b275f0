import type { DecodedPreview, DecodedPreviewKeyInput } from '#shared/decode-types';
import { countingRawOptions } from './decode/decode-identity';

/** Whole float frames of up to 128 MB, so only a few; the machine's memory decides how many. */
const DEFAULT_MAX_ENTRIES = 2;

let maxEntries = DEFAULT_MAX_ENTRIES;

interface Entry {
  sourcePath: string;
  decoded: DecodedPreview;
  /** Decoded before anyone opened it: one such photo has a place beside the others. */
  ahead: boolean;
}

/** Least recently used first. */
const entries = new Map<string, Entry>();

export function decodedPreviewCacheKey(input: DecodedPreviewKeyInput): string {
  const { rawSource, rawWbMode, lensCorrect, denoiseMode, wbTemperature, wbTint } = countingRawOptions(input);
  const raw = [rawSource, rawWbMode, lensCorrect, denoiseMode, wbTemperature, wbTint];
  return JSON.stringify([input.sourcePath, input.longEdge, input.fileTag, ...raw]);
}

export const hasCachedDecodedPreview = (input: DecodedPreviewKeyInput) =>
  entries.has(decodedPreviewCacheKey(input));

/** A copy, which the caller may change; who only reads takes the cached frame itself, and no fresh memory. */
export function getCachedDecodedPreview(
  input: DecodedPreviewKeyInput,
  { readOnly = false } = {},
): DecodedPreview | null {
  const key = decodedPreviewCacheKey(input);
  const entry = entries.get(key);
  if (!entry) return null;
  entries.delete(key);
  entries.set(key, { ...entry, ahead: false });
  evict();
  return readOnly ? entry.decoded : { ...entry.decoded, rgb: entry.decoded.rgb.slice() };
}

export function setCachedDecodedPreview(
  input: DecodedPreviewKeyInput,
  decoded: DecodedPreview,
  { ahead = false } = {},
): void {
  const key = decodedPreviewCacheKey(input);
  for (const [other, entry] of entries) if (other === key || (ahead && entry.ahead)) entries.delete(other);
  entries.set(key, { sourcePath: input.sourcePath, decoded, ahead });
  evict();
}

export function dropDecodedPreviewsForSourcePath(sourcePath: string): void {
  for (const [key, entry] of entries) if (entry.sourcePath === sourcePath) entries.delete(key);
}

export const clearDecodedPreviewCache = () => entries.clear();

/** Null for the default. */
export function configureDecodedPreviewCacheMaxEntries(count: number | null): void {
  maxEntries = count ?? DEFAULT_MAX_ENTRIES;
  evict();
}

function evict(): void {
  const opened = [...entries.keys()].filter((key) => !entries.get(key)!.ahead);
  for (const key of opened.slice(0, Math.max(0, opened.length - maxEntries))) entries.delete(key);
}
