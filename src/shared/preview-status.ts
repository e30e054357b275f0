import type { PreviewPass } from './portrait-geometry-protocol';
import {
  previewStatusPassLabel,
  type PreviewDowngradeReason,
  type PreviewQualityMode,
} from './preview-quality';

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

/** The line below the preview: always the size of the frame on show, never the configured one. */
export function formatPreviewStatusText(input: PreviewStatusInput): string {
  const change = formatRefine(input, '…') ?? formatRuntimeCap(input);
  if (change) return change;
  const recommended = input.qualityMode === 'auto' ? '（自动推荐）' : '';
  return `${input.actualLongEdge}px ${previewStatusPassLabel(input.pass)}${recommended}`;
}

/** For screen readers, which stay silent while frames come and go. */
export function formatPreviewStatusLive(
  input: Omit<PreviewStatusInput, 'actualLongEdge' | 'pass' | 'qualityMode'>,
): string {
  return formatRefine(input, '') ?? formatRuntimeCap(input) ?? input.processingHint?.trim() ?? '';
}

const formatRefine = (
  { refinePending, refineTargetEdge }: Pick<PreviewStatusInput, 'refinePending' | 'refineTargetEdge'>,
  ending: string,
) => (refinePending && refineTargetEdge ? `正在生成 ${refineTargetEdge}px 精细预览${ending}` : null);

const formatRuntimeCap = ({
  runtimeDowngradeCap,
  runtimeDowngradeReason,
}: Pick<PreviewStatusInput, 'runtimeDowngradeCap' | 'runtimeDowngradeReason'>) =>
  runtimeDowngradeCap === null ? null : formatDowngradeStatus(runtimeDowngradeCap, runtimeDowngradeReason);

export function formatDowngradeStatus(cap: number, reason: PreviewDowngradeReason | null): string {
  if (reason === 'refine-failure') return `精细预览失败，已临时限制 ${cap}px`;
  if (reason === 'runtime-p95') return `已临时降低预览清晰度至 ${cap}px，可在设置中改回`;
  return `内存不足，已临时限制 ${cap}px`;
}

export const previewActualLongEdge = (width: number, height: number): number =>
  Math.max(0, Math.round(width), Math.round(height));

/** Null for what can't be a delay: a hidden page paints minutes later. */
export function inputToPaintMs(inputAt: number | null, paintAt: number): number | null {
  const delay = paintAt - (inputAt ?? NaN);
  return delay >= 0 && delay <= 60_000 ? delay : null;
}
