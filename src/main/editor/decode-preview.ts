import type { DecodedPreview } from '#shared/decode-types';
import {
  DEFAULT_PREVIEW_LONG_EDGE,
  HARD_MAX_PREVIEW_LONG_EDGE,
  RAW_DECODE_DEFAULTS,
  type RawDecodeOptions,
} from '#shared/editor-types';
import { isRawFile } from '#shared/photo-files';
import type { PixelRect } from '#shared/preview-inspect-tiles';
import { decodeRawSource } from './decode-raw';
import { openPhoto, readPixels, type Pixels } from './photo-codec';

/** The cap when a caller names none. */
export const PREVIEW_LONG_EDGE = DEFAULT_PREVIEW_LONG_EDGE;
const MIN_PREVIEW_LONG_EDGE = 1024;

/** Upright and in sRGB, its long edge no longer than the cap; never enlarged. */
export function decodePreviewSource(
  sourcePath: string,
  longEdge = PREVIEW_LONG_EDGE,
  options: RawDecodeOptions = {},
): Promise<DecodedPreview> {
  const cap = Math.min(HARD_MAX_PREVIEW_LONG_EDGE, Math.max(MIN_PREVIEW_LONG_EDGE, Math.round(longEdge)));
  return decode(sourcePath, cap, options);
}

export function decodeFullResSource(
  sourcePath: string,
  options: RawDecodeOptions = {},
): Promise<DecodedPreview> {
  return decode(sourcePath, Infinity, options);
}

async function decode(
  sourcePath: string,
  longEdge: number,
  options: RawDecodeOptions,
): Promise<DecodedPreview> {
  if (isRawFile(sourcePath)) {
    const raw = { ...RAW_DECODE_DEFAULTS, ...options };
    return decodeRawSource(
      sourcePath,
      longEdge,
      raw.rawWbMode,
      raw.lensCorrect,
      raw.denoiseMode,
      raw.wbTemperature,
      raw.wbTint,
    );
  }
  return { ...(await readPixels(await openPhoto(sourcePath), { longEdge })), raw: null };
}

/** A RAW file has no part that could be developed alone. */
export const inspectSourceAllowsRegionDecode = (sourcePath: string) => !isRawFile(sourcePath);

/** The rectangle of the upright picture, the same as if it were cut from the full decode. */
export async function decodeImageRegion(sourcePath: string, region: PixelRect): Promise<Pixels> {
  if (!inspectSourceAllowsRegionDecode(sourcePath)) throw new Error('RAW 照片不支持局部解码');
  return readPixels(await openPhoto(sourcePath), { region });
}

/** Upright and in full resolution; the fallback for a file that can't be read. */
export async function sourceSizeOfFile(
  sourcePath: string,
  fallback: { width: number; height: number },
): Promise<{ width: number; height: number }> {
  try {
    const { width, height } = (await (await openPhoto(sourcePath)).metadata()).autoOrient;
    return { width, height };
  } catch {
    return fallback;
  }
}

export async function sourceLongEdgeOfFile(sourcePath: string, fallback: number): Promise<number> {
  const { width, height } = await sourceSizeOfFile(sourcePath, { width: fallback, height: 0 });
  return Math.max(width, height);
}
