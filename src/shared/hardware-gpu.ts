export type GpuTier = 'discrete' | 'integrated' | 'unknown';

export interface HardwareProfile {
  /** "darwin", "win32", "linux" ... */
  platform: string;
  arch: string;
  totalMemoryBytes: number;
  freeMemoryBytes: number;
  logicalCores: number;
  cpuModel: string;
  gpuTier: GpuTier;
}
