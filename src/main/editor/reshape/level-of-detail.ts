import type { PreviewPass } from '#shared/portrait-geometry-protocol';
import type { ReshapePreviewLod } from '#shared/reshape-engine';

export const reshapePreviewLodForPreviewPass = (pass?: PreviewPass | null): ReshapePreviewLod =>
  pass === 'drag' ? 'drag' : pass ? 'preview' : 'quality';

/** Vertices along each side of a face's grid, by the pixels of the whole photo. */
export function reshapeGridSize(width: number, height: number): number {
  const pixels = width * height;
  if (pixels > 2_000_000) return 224;
  if (pixels > 1_200_000) return 192;
  return pixels > 500_000 ? 160 : 128;
}

export function reshapeGridSizeForLod(width: number, height: number, lod: ReshapePreviewLod): number {
  const quality = reshapeGridSize(width, height);
  if (lod === 'quality') return quality;
  return lod === 'drag'
    ? Math.max(56, Math.round(0.4 * quality))
    : Math.max(72, Math.min(96, Math.round(0.45 * quality)));
}
