import type { RawDecodeSource, RawDenoiseMode, RawWbMode } from './editor-types';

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
