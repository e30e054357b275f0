import { GIB, MIB } from './byte-units';
import type { PreviewMemorySample } from './preview-perf-metrics';

type PreviewMemoryPressureReason = 'low-free-memory' | 'preview-cache-budget' | 'refine-rss-growth';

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

/**
 * What the machine was sold with. It reports less (firmware and graphics keep a share), so a rung starts at
 * seven eighths of its name.
 */
function nominalMemoryBytes(totalMemoryBytes: number): number {
  const rung = [32, 24, 16].find((gib) => totalMemoryBytes >= gib * GIB * (7 / 8)) ?? 8;
  return rung * GIB;
}

export const previewStageCacheBudgetBytes = (totalMemoryBytes: number): number =>
  nominalMemoryBytes(totalMemoryBytes) / 32;

export const freeMemoryPressureFloorBytes = (totalMemoryBytes: number): number =>
  Math.max(256 * MIB, nominalMemoryBytes(totalMemoryBytes) / 64);

/** Of the macOS command "vm_stat": what lies free and what the system gives back on demand. */
export function availableMemoryBytesFromVmStatText(text: string): number {
  const pageSize = Number(/page size of (\d+) bytes/.exec(text)?.[1] ?? 0);
  const pages = [...text.matchAll(/^Pages (?:free|inactive|speculative|purgeable):\s+(\d+)/gm)];
  return pageSize * pages.reduce((sum, [, count]) => sum + Number(count), 0);
}

/** macOS keeps files in memory that it calls used: its plain figure is tiny on a healthy machine. */
export function resolveUsableFreeMemoryBytes(source: {
  platform: string;
  osFreeMemoryBytes: number;
  vmStatText?: string | null;
}): number {
  const available =
    source.platform === 'darwin' && availableMemoryBytesFromVmStatText(source.vmStatText ?? '');
  return available || source.osFreeMemoryBytes;
}

export const isAbnormalRefineRssGrowth = (deltaBytes: number, totalMemoryBytes: number): boolean =>
  deltaBytes > previewStageCacheBudgetBytes(totalMemoryBytes);

export interface PreviewMemoryPressureInput extends Pick<
  PreviewMemoryHealth,
  'totalMemoryBytes' | 'freeMemoryBytes' | 'process' | 'previewCacheBytes'
> {
  /** By how much one refine has grown the process. */
  refineRssDeltaBytes?: number;
}

/** The process's own size never decides by itself. */
export function detectPreviewMemoryPressure(
  input: PreviewMemoryPressureInput,
): Pick<PreviewMemoryHealth, 'pressure' | 'reasons'> {
  const { totalMemoryBytes, refineRssDeltaBytes } = input;
  const reasons: PreviewMemoryPressureReason[] = [];
  if (input.freeMemoryBytes < freeMemoryPressureFloorBytes(totalMemoryBytes)) reasons.push('low-free-memory');
  if (input.previewCacheBytes > previewStageCacheBudgetBytes(totalMemoryBytes)) {
    reasons.push('preview-cache-budget');
  }
  if (refineRssDeltaBytes !== undefined && isAbnormalRefineRssGrowth(refineRssDeltaBytes, totalMemoryBytes)) {
    reasons.push('refine-rss-growth');
  }
  return { pressure: reasons.length > 0, reasons };
}
