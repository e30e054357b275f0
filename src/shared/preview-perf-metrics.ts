/** In ms. */
export interface DurationSummary {
  count: number;
  p50: number;
  p95: number;
  max: number;
}

/** The memory of one process, in bytes. */
export interface PreviewMemorySample {
  rss: number;
  heapUsed: number;
  external: number;
  arrayBuffers: number;
}
