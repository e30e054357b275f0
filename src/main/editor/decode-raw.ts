import sharp from 'sharp';
import type { DecodedPreview, RawSourceMeta } from '#shared/decode-types';
import type { RawDenoiseMode, RawWbMode } from '#shared/editor-types';
import {
  RAW_HIGHLIGHT_REBUILD,
  WB_TEMP_MIRED_SPAN,
  clampWbSlider,
  resolveRawHighlightMode,
} from '#shared/raw-wb-kelvin';
import { developRaw, hasLibRaw, readRawPreview } from '#pellux-native';

export const isLibRawAvailable = (): boolean => hasLibRaw();

/** The distance towards green light, in CIE 1960 coordinates, that a full turn of the tint slider takes away. */
const WB_TINT_SPAN = 0.026;

/** Develops the sensor's data: upright, its long edge no longer than asked for. */
export function decodeRawSource(
  sourcePath: string,
  maxLongEdge: number,
  wbMode: RawWbMode,
  lensCorrect: boolean,
  denoiseMode: RawDenoiseMode,
  temperature: number,
  tint: number,
): Promise<DecodedPreview> {
  return developRaw(sourcePath, {
    maxLongEdge: Number.isFinite(maxLongEdge) ? maxLongEdge : 0,
    wbMode,
    lensCorrect,
    denoiseMode,
    miredShift: WB_TEMP_MIRED_SPAN * clampWbSlider(temperature),
    greenShift: WB_TINT_SPAN * clampWbSlider(tint),
    rebuildHighlights: resolveRawHighlightMode(temperature, tint) === RAW_HIGHLIGHT_REBUILD,
    cameraPicture: readCameraPicture(sourcePath),
  });
}

/** Large enough to tell how the camera renders its pictures, and nothing else. */
const CAMERA_PICTURE_EDGE = 256;

async function readCameraPicture(sourcePath: string): Promise<Uint8Array | undefined> {
  try {
    const { jpeg } = await readRawPreview(sourcePath);
    if (!jpeg) return undefined;
    return await sharp(jpeg)
      .resize({ width: CAMERA_PICTURE_EDGE, height: CAMERA_PICTURE_EDGE, fit: 'inside', kernel: 'cubic' })
      .toColourspace('srgb')
      .removeAlpha()
      .raw()
      .toBuffer();
  } catch {
    return undefined;
  }
}

/**
 * What the user should know when a development went without lens correction. Lenses missing in the database
 * are no news: that goes for most new cameras.
 */
export function lensCorrectWarning(
  raw: RawSourceMeta | null | undefined,
  lensCorrectOn: boolean,
): string | null {
  if (!raw || !lensCorrectOn || raw.decodeSource === 'embedded' || raw.lensCorrectApplied) return null;
  const detail = raw.lensCorrectDetail ?? '';
  if (detail.includes('not linked')) return `当前版本未包含 Lensfun，未做镜头校正（${detail}）`;
  if (detail.includes('database not found')) return '缺少镜头数据库，未做镜头校正';
  return null;
}
