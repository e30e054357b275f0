import {
  RAW_DECODE_DEFAULTS,
  isRawDecodeSource,
  isRawDenoiseMode,
  isRawWbMode,
  type PhotoRawChoices,
  type RawDecodeOptions,
} from './editor-types';
import type { ProcessParams } from './process-params';

/** How a photo is decoded, by its edit. Its opening, the decoding ahead of that and its export ask for the same. */
export function rawDecodeOptions(
  edit: (PhotoRawChoices & { params?: ProcessParams }) | null | undefined,
): Required<RawDecodeOptions> {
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
