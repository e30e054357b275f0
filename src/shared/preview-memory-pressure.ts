import type { PreviewMemorySample } from './preview-perf-metrics';

export type PreviewMemoryPressureReason = 'low-free-memory' | 'preview-cache-budget' | 'refine-rss-growth';

/** All sizes in bytes. */
export interface PreviewMemoryHealth {
  totalMemoryBytes: number;
  /** With what the system can free at once. */
  freeMemoryBytes: number;
  /** Of the main process. */
  process: PreviewMemorySample;
  /** Held by the open photo's preview session. */
  previewCacheBytes: number;
  cacheBudgetBytes: number;
  pressure: boolean;
  reasons: PreviewMemoryPressureReason[];
}
