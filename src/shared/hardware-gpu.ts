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

const INTEL = 0x8086;
/** NVIDIA, AMD, Apple. */
const DISCRETE_VENDORS = [0x10de, 0x1002, 0x106b];

/** What the platform tells of its graphics devices. */
export interface GpuInformation {
  gpuDevice?: readonly { vendorId: number }[];
}

export const vendorIdsFromGpuInfo = (information: GpuInformation | null | undefined): number[] =>
  (information?.gpuDevice ?? []).map(({ vendorId }) => vendorId);

export function classifyGpuTierFromVendorIds(vendorIds: readonly number[]): GpuTier {
  if (vendorIds.some((id) => DISCRETE_VENDORS.includes(id))) return 'discrete';
  return vendorIds.includes(INTEL) ? 'integrated' : 'unknown';
}

/** "m3" of "Apple M3 Pro". */
export function classifyAppleSoC(cpuModel: string): string {
  const generation = /Apple M(\d+)/.exec(cpuModel)?.[1];
  if (generation) return `m${generation}`;
  return cpuModel.includes('Intel') ? 'intel' : 'unknown';
}
