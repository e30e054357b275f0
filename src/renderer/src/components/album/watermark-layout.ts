import type { AlbumWatermarkImage, AlbumWatermarkPosition } from '#shared/cloud-album-types';
import { clamp } from '#shared/clamp';

/** Where a logo stands in the studio, in the units of its controls. */
export interface WatermarkLayout {
  /** The logo's centre, in percent of the photo. */
  left: number;
  top: number;
  /** Its width in thousandths of the photo's. */
  size: number;
  /** In percent. */
  opacity: number;
}

const NEAR = 8;
const FAR = 92;
const POINTS: Record<string, [left: number, top: number]> = {
  'top-left': [NEAR, NEAR],
  'top-right': [FAR, NEAR],
  'bottom-left': [NEAR, FAR],
  'bottom-right': [FAR, FAR],
};

export function positionToMargins(position: string): Pick<WatermarkLayout, 'left' | 'top'> {
  const [left, top] = POINTS[position] ?? [50, 50];
  return { left, top };
}

/** The album keeps no more than this of a place: what is in the middle of an edge goes to the centre. */
export function marginsToPosition(left: number, top: number): AlbumWatermarkPosition {
  const side = left < 33 ? 'left' : left > 66 ? 'right' : null;
  const end = top < 33 ? 'top' : top > 66 ? 'bottom' : null;
  return side && end ? `${end}-${side}` : 'center';
}

export const scaleToSize = (scale: number) => clamp(Math.round((scale > 0 ? scale : 0.1) * 1000), 1, 200);
export const sizeToScale = (size: number) => clamp(size, 1, 200) / 1000;
export const opacityToUi = (opacity: number) => clamp(Math.round((opacity > 0 ? opacity : 1) * 100), 1, 100);
export const uiToOpacity = (percent: number) => clamp(percent, 1, 100) / 100;

export const layoutOf = ({ position, scale, opacity }: AlbumWatermarkImage): WatermarkLayout => ({
  ...positionToMargins(position),
  size: scaleToSize(scale),
  opacity: opacityToUi(opacity),
});

/** Records of the same logo have the same one, whatever their ids. */
export const watermarkFingerprint = ({ ossKey, url, name, id }: AlbumWatermarkImage) =>
  (ossKey || url || name || String(id)).trim().toLowerCase();

export function dedupeCloudLibrary(library: readonly AlbumWatermarkImage[]): AlbumWatermarkImage[] {
  const known = new Set(['']);
  return library.filter((logo) => {
    const fingerprint = watermarkFingerprint(logo);
    return !known.has(fingerprint) && known.add(fingerprint);
  });
}

const NO_RIGHTS = /权限不足|无权|forbidden|403/i;

/** What the user reads of a refusal. */
export function softErrorMessage(text: string): string {
  const shown = text.trim();
  if (NO_RIGHTS.test(shown)) return '暂时无法同步到云端，可先调整预览；稍后重试或重新登录';
  return shown || '操作未完成，请稍后重试';
}
