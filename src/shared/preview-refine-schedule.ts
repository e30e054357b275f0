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
