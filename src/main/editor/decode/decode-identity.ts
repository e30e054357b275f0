import { stat } from 'node:fs/promises';
import type { DecodedPreviewKeyInput } from '#shared/decode-types';
import { RAW_DECODE_DEFAULTS, type RawDecodeOptions } from '#shared/editor-types';
import { isRawFile } from '#shared/photo-files';
import { matteCacheKey } from '../matte-cache';

type DecodeIdentity = Omit<DecodedPreviewKeyInput, 'longEdge'>;

export function completeRawOptions(options: RawDecodeOptions = {}): Required<RawDecodeOptions> {
  const given = Object.entries(options).filter(([, value]) => value != null);
  return { ...RAW_DECODE_DEFAULTS, ...Object.fromEntries(given) };
}

/** Which file is decoded, and how. One that is written anew becomes another. */
export async function identifyDecode(
  sourcePath: string,
  options?: RawDecodeOptions,
): Promise<DecodeIdentity> {
  const { mtimeMs, size } = await stat(sourcePath);
  return { sourcePath, ...completeRawOptions(options), fileTag: `${mtimeMs}:${size}` };
}

/** The development's choices count only where there is a development. */
export function countingRawOptions(identity: DecodeIdentity): Required<RawDecodeOptions> {
  const developed = isRawFile(identity.sourcePath) && identity.rawSource === 'libraw';
  return developed ? identity : RAW_DECODE_DEFAULTS;
}

/** What is found in a photo is kept under it, for previews of every size and for files. */
export const photoKeyOf = (identity: DecodeIdentity) =>
  matteCacheKey({ ...identity, ...countingRawOptions(identity) });
