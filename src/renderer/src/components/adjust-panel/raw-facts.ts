/*
 * Turns the metadata of a RAW file into short lines of text for display. Most functions list their
 * parts in a fixed order, with a false, empty or undefined entry for each fact that is missing,
 * and the shared join drops those entries together with their separators. Nothing is kept between
 * calls, so a line depends on its arguments alone.
 */
import type { RawSourceMeta } from '#shared/decode-types';
import { RAW_DENOISE_MODE_LABELS, type RawDenoiseMode } from '#shared/editor-types';
import { wholePercent } from '../../lib/percent';

/** A colour cast above it is severe. */
const SEVERE_MAGENTA = 4;

const joined = (separator: string, parts: (string | false | undefined)[]) =>
  parts.filter(Boolean).join(separator);
/**
 * The way back through Number drops a trailing zero: 50 becomes "50.0" and then "50", while 2.8
 * stays "2.8".
 */
const short = (value: number) => String(Number(value.toFixed(1)));

export const cameraLine = ({ make, model }: RawSourceMeta) => joined(' ', [make, model]).trim() || 'RAW';
export const lensLine = ({ lensMake, lensModel }: RawSourceMeta) => joined(' ', [lensMake, lensModel]).trim();

export function exposureLine(meta: RawSourceMeta): string {
  const { iso, aperture, shutter, focalMm, rawWidth, rawHeight } = meta;
  // An absent number compares as false with 0, so undefined and 0 are both left out.
  return joined(' · ', [
    iso > 0 && `ISO ${Math.round(iso)}`,
    aperture > 0 && `f/${short(aperture)}`,
    shutter > 0 && shutterTime(shutter),
    focalMm > 0 && `${short(focalMm)}mm`,
    rawWidth > 0 && rawHeight > 0 && `${rawWidth}×${rawHeight}`,
  ]);
}

function shutterTime(seconds: number): string {
  if (seconds >= 10) return `${Math.round(seconds)}s`;
  if (seconds >= 1) return `${seconds.toFixed(1)}s`;
  return `1/${Math.max(1, Math.round(1 / seconds))}s`;
}

export function colorPathLine(meta: RawSourceMeta): string {
  const { decodeSource, colorPath, matrixSource, usedCameraMatrix, exposureScale, cfaParityFlipped } = meta;
  if (!colorPath) return '';
  // This comes before the matrix parts, so the embedded picture never shows them.
  if (decodeSource === 'embedded') return '显示源：相机内嵌 JPEG（机内直出渲染，秒开）';
  return joined(' · ', [
    `矩阵:${matrixSource || (usedCameraMatrix ? 'matrix' : 'none')}`,
    colorPath,
    (exposureScale ?? 0) > 1.02 && `曝光归一×${exposureScale!.toFixed(2)}`,
    cfaParityFlipped && '已自动校正 CFA 相位',
  ]);
}

/**
 * Gives null without a warning text or for the embedded picture. A missing index counts as 0; 4 is
 * still mild, 5 is severe.
 */
export function colorWarning({ decodeSource, colorWarning: text, colorMagentaIndex = 0 }: RawSourceMeta) {
  return decodeSource !== 'embedded' && text ? { text, severe: colorMagentaIndex > SEVERE_MAGENTA } : null;
}

export function denoiseLine(mode: RawDenoiseMode, meta: RawSourceMeta): string {
  const { denoiseStrength, denoisePath, demosaicQuality } = meta;
  if (mode === 'off') return '降噪：关';
  return joined(' · ', [
    `降噪：${RAW_DENOISE_MODE_LABELS[mode]}`,
    denoiseStrength !== undefined && `强度 ${wholePercent(denoiseStrength)}`,
    denoisePath && denoisePath !== 'off' && (denoisePath === 'classical_v2' ? '色度+亮度' : '色度'),
    demosaicQuality === 'dht' && 'DHT demosaic',
  ]);
}

export function lensCorrectionLine(wanted: boolean, meta: RawSourceMeta): string {
  if (!wanted) return '镜头校正：关';
  const { lensCorrectApplied, lensCorrectMatch, lensCorrectDetail } = meta;
  // A match explains a correction that was applied, the detail one that was not; if empty, the
  // brackets go too.
  const more = lensCorrectApplied ? lensCorrectMatch : lensCorrectDetail;
  return `镜头校正：${lensCorrectApplied ? '已应用' : '未匹配'}${more ? `（${more}）` : ''}`;
}
