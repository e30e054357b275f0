import type { PreviewPass } from './portrait-geometry-protocol';
import type { PreviewDowngradeReason, PreviewQualityMode } from './preview-quality';

/** Edges and caps are long edges in pixels. */
export interface PreviewStatusInput {
  actualLongEdge: number;
  /** Of the frame on show. */
  pass: PreviewPass | null;
  refinePending: boolean;
  refineTargetEdge: number | null;
  runtimeDowngradeCap: number | null;
  runtimeDowngradeReason: PreviewDowngradeReason | null;
  qualityMode: PreviewQualityMode;
  processingHint: string | null;
}
