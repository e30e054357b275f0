import { availableParallelism, cpus, totalmem } from 'node:os';
import type { RequestHandlers } from '#shared/bridge/channels';
import {
  classifyGpuTierFromVendorIds,
  vendorIdsFromGpuInfo,
  type HardwareProfile,
} from '#shared/hardware-gpu';
import {
  detectPreviewMemoryPressure,
  previewStageCacheBudgetBytes,
  type PreviewMemoryHealth,
} from '#shared/preview-memory-pressure';
import type { PreviewMemorySample } from '#shared/preview-perf-metrics';
import type { DesktopShell } from '#shell/port';
import { estimateActivePreviewCacheBytes } from './editor/session/memory';
import { usableFreeMemoryBytes } from './free-memory';

export function machineHandlers({ shell }: { shell: Pick<DesktopShell, 'graphics'> }) {
  return {
    'app:getHardwareProfile': () => hardwareProfile(shell),
    'app:getPreviewMemoryHealth': previewMemoryHealth,
  } satisfies Partial<RequestHandlers>;
}

async function hardwareProfile(shell: Pick<DesktopShell, 'graphics'>): Promise<HardwareProfile> {
  const [gpuDevice, freeMemoryBytes] = await Promise.all([
    // The rest of the profile counts without it.
    shell.graphics().catch(() => []),
    usableFreeMemoryBytes(),
  ]);
  return {
    platform: process.platform,
    arch: process.arch,
    totalMemoryBytes: totalmem(),
    freeMemoryBytes,
    logicalCores: availableParallelism(),
    cpuModel: cpus()[0]?.model.trim() ?? '',
    gpuTier: classifyGpuTierFromVendorIds(vendorIdsFromGpuInfo({ gpuDevice })),
  };
}

/** `previousRss`: the process's size before a refine, whose growth is then judged too. */
export async function previewMemoryHealth(previousRss: number | null = null): Promise<PreviewMemoryHealth> {
  const sample = samplePreviewMemory();
  const measured = {
    totalMemoryBytes: totalmem(),
    freeMemoryBytes: await usableFreeMemoryBytes(),
    process: sample,
    previewCacheBytes: estimateActivePreviewCacheBytes(),
  };
  return {
    ...measured,
    cacheBudgetBytes: previewStageCacheBudgetBytes(measured.totalMemoryBytes),
    ...detectPreviewMemoryPressure({
      ...measured,
      refineRssDeltaBytes: previousRss === null ? undefined : sample.rss - previousRss,
    }),
  };
}

export function samplePreviewMemory(): PreviewMemorySample {
  const { rss, heapUsed, external, arrayBuffers } = process.memoryUsage();
  return { rss, heapUsed, external, arrayBuffers };
}
