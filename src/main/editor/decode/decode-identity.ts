import { stat } from 'node:fs/promises';
import type { DecodedPreview, DecodedPreviewKeyInput } from '#shared/decode-types';
import { RAW_DECODE_DEFAULTS, type RawDecodeOptions } from '#shared/editor-types';
import { createDriveTurns } from '../../drives';
import { decodedWith } from '../decoded-preview-cache';
import { matteCacheKey } from '../matte-cache';

/** Who looks through photos of a drive that sleeps must not take the few threads that edits are saved with. */
const ask = createDriveTurns(1);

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
  const { mtimeMs, size } = await ask(sourcePath, () => stat(sourcePath));
  return { sourcePath, ...completeRawOptions(options), fileTag: `${mtimeMs}:${size}` };
}

/** Before the decode tells which of them it is: only that of a developed photo holds how it was developed. */
export const possiblePhotoKeys = (identity: DecodeIdentity) => [
  matteCacheKey({ ...identity, ...RAW_DECODE_DEFAULTS }),
  matteCacheKey({ ...identity, rawSource: 'libraw' }),
];

/** What is found in a photo is kept under it, for previews of every size and for files. */
export function photoKeyOf(identity: DecodeIdentity, decoded: Pick<DecodedPreview, 'raw'>): string {
  // The choices count only where there was a development.
  const choices =
    decoded.raw?.decodeSource === 'libraw' ? decodedWith(identity, decoded) : RAW_DECODE_DEFAULTS;
  return matteCacheKey({ ...identity, ...choices });
}
