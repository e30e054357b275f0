import type { RawDecodeOptions, RawDecodeSource, RawWbMode } from './editor-types';
import type { Size } from './rect';

/** Facts of a RAW file and of how it was decoded. The optional ones are there when there is something to tell. */
export interface RawSourceMeta {
  make: string;
  model: string;
  lensMake: string;
  lensModel: string;
  iso: number;
  /** Seconds. */
  shutter: number;
  aperture: number;
  focalMm: number;
  /** The sensor's image, in pixels. */
  rawWidth: number;
  rawHeight: number;
  /** The camera's multipliers of red, green and blue. */
  wbAsShot: [number, number, number];
  wbMode: RawWbMode;
  availableWbModes: RawWbMode[];
  /** What produced the pixels: not always what was asked for. */
  decodeSource: RawDecodeSource;
  /** "embedded_jpeg", or the id of a development's colour path, which contains "cam_matrix". */
  colorPath?: string;
  matrixSource?: string;
  usedCameraMatrix?: boolean;
  /** Linear, 1..4. */
  exposureScale?: number;
  /** The colour filter array's phase was wrong and has been put right. */
  cfaParityFlipped?: boolean;
  colorWarning?: string;
  /** Above 4 the colour warning is severe. */
  colorMagentaIndex?: number;
  lensCorrectApplied?: boolean;
  lensCorrectMatch?: string;
  lensCorrectDetail?: string;
  /** 0..1 */
  denoiseStrength?: number;
  /** "off", "classical_v2" or the id of a path that works on chroma alone. */
  denoisePath?: string;
  demosaicQuality?: string;
  /** The white point around which the temperature slider moves. */
  baseKelvin?: number;
  asShotKelvin?: number;
  /** The white balance was made from the two sliders. */
  wbFromKelvin?: boolean;
}

export interface DecodedPreview {
  /** After orientation and scaling. */
  width: number;
  height: number;
  /** Interleaved sRGB-encoded values 0..1, top row first. */
  rgb: Float32Array;
  /** Null for every file that is not RAW. */
  raw: RawSourceMeta | null;
  /** The photo's full size, upright; absent where the decode didn't learn it. */
  source?: Size;
}

/** The identity of one decode. */
export interface DecodedPreviewKeyInput extends Required<RawDecodeOptions> {
  sourcePath: string;
  longEdge: number;
  /** The file's modification time in ms, ":", its size in bytes: a file changed on disk is another one. */
  fileTag: string;
}
