/** A larger decode that waits for a quiet moment. */
export interface PreviewUpgradeTarget {
  edge: number;
  kind: 'settle' | 'refine';
}

/** Long edges in pixels. */
export interface PreviewDecodeEdgeInput {
  settle: number;
  refine?: number | null;
  currentLongEdge: number;
  runtimeCap?: number | null;
}

export interface PreviewRefineScheduleInput {
  hasPhoto: boolean;
  refineEdge?: number | null;
  currentLongEdge: number;
  memoryPressure: boolean;
}

/** The quiet time before a larger frame is made. */
export const PREVIEW_REFINE_IDLE_MS = 300;

/** Null when the preview is large enough. */
export function nextPreviewDecodeEdge(input: PreviewDecodeEdgeInput): PreviewUpgradeTarget | null {
  const { currentLongEdge } = input;
  const cap = input.runtimeCap ?? Infinity;
  const settle = Math.min(input.settle, cap);
  const refine = Math.min(input.refine ?? 0, cap);
  if (refine > currentLongEdge && refine > settle) return { edge: refine, kind: 'refine' };
  return settle > currentLongEdge ? { edge: settle, kind: 'settle' } : null;
}

/** Several reasons for a larger frame become one: the largest. */
export function coalescePreviewUpgradeTarget(
  pending: PreviewUpgradeTarget | null,
  incoming: PreviewUpgradeTarget | null,
): PreviewUpgradeTarget | null {
  if (!pending || !incoming) return pending ?? incoming;
  if (pending.edge !== incoming.edge) return pending.edge > incoming.edge ? pending : incoming;
  return incoming.kind === 'refine' ? incoming : pending;
}

export function shouldSchedulePreviewRefine(input: PreviewRefineScheduleInput): boolean {
  return input.hasPhoto && !input.memoryPressure && (input.refineEdge ?? 0) > input.currentLongEdge;
}
