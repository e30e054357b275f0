/** One line of the "[photo-switch]" trace. */
export interface PhotoSwitchTraceEvent {
  event: string;
  fields: Record<string, string>;
  atMs?: number;
}

/** Whether a quick run through several photos did heavy work for the last one only. */
export interface PhotoSwitchBurstVerdict {
  ok: boolean;
  failures: string[];
  selectCount: number;
  lastGeneration: number;
}

/** By the machine's memory. */
export interface PhotoSwitchCacheBudgets {
  /** Frames that the page remembers. */
  recentFrameBytes: number;
  /** Mattes in the main process's memory. */
  matteMemoryBytes: number;
  /** Photos whose decode the main process keeps. */
  decodedPreviewEntries: number;
}
