/*
 * Declares the editor's requests for automatic colour, style LUTs, mask previews and pixel
 * samples. Each member only packs its arguments into the list that the handler receives; the point
 * prompts alone are rebuilt on the way.
 */
import type { AutoColorAnswer } from '../auto-color-types';
import type { LocalAdjustmentLayer, LocalMaskProviderId, SamPoint } from '../local-adjustment';
import type { MaskPreviewResult, SessionPixelSample } from '../local-mask-types';
import type { StyleLutPreset } from '../style-lut-ref';
import { request } from './entry';

/**
 * Naming the three fields drops whatever else a point carries. Text such as '0.75' becomes 0.75,
 * and a label other than the number 0 becomes 1, so 2 is sent as 1.
 */
const plainPoint = ({ x, y, label }: SamPoint): SamPoint => ({
  x: Number(x),
  y: Number(y),
  label: label === 0 ? 0 : 1,
});

export const editorColor = {
  /** The photographer may be about to ask for it. */
  prepareAutoColor: request<void>()(() => []),
  runAutoColor: request<AutoColorAnswer>()((previewSessionId?: string) => [previewSessionId]),
  clearAutoColor: request<void>()(() => []),
  listStyleLutPresets: request<StyleLutPreset[]>()(() => []),
  /** The chosen file's path. */
  importStyleLut: request<string | null>()(() => []),
  resolveLocalMaskPreview: request<MaskPreviewResult>()(
    (providerId: LocalMaskProviderId, maxEdge: number) => [providerId, maxEdge],
  ),
  resolveLocalLayerMaskPreview: request<MaskPreviewResult>()(
    (layer: LocalAdjustmentLayer, maxEdge: number) => [layer, maxEdge],
  ),
  sampleSessionPixelAt: request<SessionPixelSample>()((x: number, y: number) => [x, y]),
  samModelsAvailable: request<boolean>()(() => []),
  samDecodePreview: request<MaskPreviewResult>()(
    (points: SamPoint[], maxEdge: number, previewSessionId: string) => [
      points.map(plainPoint),
      maxEdge,
      previewSessionId,
    ],
  ),
};
