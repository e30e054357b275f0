/*
 * Admits or refuses an inspect request by weighing 12 bytes for each viewport pixel against a
 * quarter of the preview stage budget, capped at 128 MiB.
 */
import { MIB } from './byte-units';
import { previewStageCacheBudgetBytes } from './preview-memory-pressure';
import type { Size } from './rect';

const MAX_CACHE_BYTES = 128 * MIB;
/** Float RGB. */
const BYTES_PER_PIXEL = 12;

export const inspectCacheBudgetBytes = (totalMemoryBytes: number): number =>
  Math.min(MAX_CACHE_BYTES, previewStageCacheBudgetBytes(totalMemoryBytes) / 4);

export const estimateInspectRequestBytes = ({ viewport }: { viewport: Size }): number =>
  BYTES_PER_PIXEL * viewport.width * viewport.height;

export type InspectAdmission =
  { allow: true; reason: null } | { allow: false; reason: 'memory-pressure' | 'working-set' };

/**
 * Pressure is tested first, so it is the reason given even when the request is also too large. A
 * request exactly as large as the budget passes.
 */
export function shouldAllowInspectRequest(input: {
  pressure: boolean;
  requestBytes: number;
  cacheBudgetBytes: number;
}): InspectAdmission {
  if (input.pressure) return { allow: false, reason: 'memory-pressure' };
  if (input.requestBytes > input.cacheBudgetBytes) return { allow: false, reason: 'working-set' };
  return { allow: true, reason: null };
}
