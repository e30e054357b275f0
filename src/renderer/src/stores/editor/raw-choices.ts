import {
  RAW_DECODE_DEFAULTS,
  isRawDecodeSource,
  isRawDenoiseMode,
  isRawWbMode,
  type RawDecodeOptions,
} from '#shared/editor-types';
import type { PhotoEditSnapshot, PhotoRawChoices } from '#shared/photo-edit-types';

const CHOICES = ['rawSource', 'rawWbMode', 'lensCorrect', 'rawDenoiseMode'] as const;

/** Those that the record has, and nothing else of it. */
export const rawChoicesOf = (record: PhotoRawChoices): PhotoRawChoices =>
  Object.fromEntries(CHOICES.map((key) => [key, record[key]]).filter(([, choice]) => choice !== undefined));

/** How a photo is decoded, by its edit. An opening and the decoding ahead of it must ask for the same. */
export function rawDecodeOptions(edit: PhotoEditSnapshot | null | undefined): Required<RawDecodeOptions> {
  const { rawSource, rawWbMode, lensCorrect, rawDenoiseMode, params } = edit ?? {};
  const developed = rawSource === 'libraw';
  return {
    rawSource: isRawDecodeSource(rawSource) ? rawSource : RAW_DECODE_DEFAULTS.rawSource,
    rawWbMode: isRawWbMode(rawWbMode) ? rawWbMode : RAW_DECODE_DEFAULTS.rawWbMode,
    lensCorrect: lensCorrect ?? RAW_DECODE_DEFAULTS.lensCorrect,
    denoiseMode: isRawDenoiseMode(rawDenoiseMode) ? rawDenoiseMode : 'auto',
    wbTemperature: developed ? (params?.temperature ?? 0) : 0,
    wbTint: developed ? (params?.tint ?? 0) : 0,
  };
}
