import type { EditSyncCategory } from '#shared/edit-sync';
import type { EditSyncSnapshot } from '#shared/photo-edit-types';

export interface TransferOptions {
  categories?: readonly EditSyncCategory[];
  /** Adds the geometry to the default categories. */
  includeGeometry?: boolean;
}

export interface TransferResult {
  applied: number;
  skipped: number;
}

export function copyCurrentEditSettings(): boolean {
  return false;
}

export async function syncCurrentEditToPhotoIds(
  photoIds: readonly string[],
  _options?: TransferOptions,
): Promise<TransferResult> {
  return { applied: 0, skipped: photoIds.length };
}

/** Without photos, the open one is meant. */
export async function applyCopiedEditToPhotoIds(
  photoIds: readonly string[],
  _options?: TransferOptions,
): Promise<TransferResult> {
  return { applied: 0, skipped: photoIds.length };
}

export async function writeEditSnapshotToPhotoIds(
  _snapshot: EditSyncSnapshot,
  photoIds: readonly string[],
  _options: { categories: readonly EditSyncCategory[]; sourcePhotoId?: string },
): Promise<TransferResult> {
  return { applied: 0, skipped: photoIds.length };
}

export function openSyncDialog(): boolean {
  return false;
}

export function closeSyncDialog() {}

export function markRecentlySynced(_photoIds: readonly string[]) {}
