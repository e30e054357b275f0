import type { RawDecodeOptions, RawDecodeSource, RawDenoiseMode, RawWbMode } from './editor-types';

export interface RawLongEdgeUpgradeInput {
  rawSource: RawDecodeSource;
  rawWbMode: RawWbMode;
  lensCorrect: boolean;
  denoiseMode: RawDenoiseMode;
  temperature: number;
  tint: number;
}

/** What a larger decode was asked for and what it reports. */
export interface RawDecodePinInput {
  requestedSource: RawDecodeSource;
  requestedWbMode: RawWbMode;
  returnedSource?: RawDecodeSource;
  returnedWbMode?: RawWbMode;
}

export interface RawDecodePin {
  rawSource: RawDecodeSource;
  rawWbMode: RawWbMode;
  sourceChanged: boolean;
}

/** A larger decode keeps the RAW choices in force; the sliders are developed into the pixels. */
export function rawDecodeOptionsForLongEdgeUpgrade(
  input: RawLongEdgeUpgradeInput,
): Required<RawDecodeOptions> {
  const { rawSource, rawWbMode, lensCorrect, denoiseMode, temperature, tint } = input;
  return { rawSource, rawWbMode, lensCorrect, denoiseMode, wbTemperature: temperature, wbTint: tint };
}

/** The user's choice stands, whatever the decode had to fall back to. */
export function pinRawDecodeAfterLongEdgeUpgrade(input: RawDecodePinInput): RawDecodePin {
  const { requestedSource, requestedWbMode, returnedSource } = input;
  return {
    rawSource: requestedSource,
    rawWbMode: requestedWbMode,
    sourceChanged: returnedSource !== undefined && returnedSource !== requestedSource,
  };
}
