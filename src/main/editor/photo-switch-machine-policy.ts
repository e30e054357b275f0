import { photoSwitchCacheBudgets, type PhotoSwitchCacheBudgets } from '#shared/photo-switch-perf-gates';
import { configureDecodedPreviewCacheMaxEntries } from './decoded-preview-cache';
import { configureMatteCacheBudget } from './matte-cache';

/** Small machines keep less of the photos just left. To be called before the first one opens. */
export function applyPhotoSwitchMainCachePolicy(totalMemoryBytes: number): PhotoSwitchCacheBudgets {
  const budgets = photoSwitchCacheBudgets(totalMemoryBytes);
  configureMatteCacheBudget(budgets.matteMemoryBytes);
  configureDecodedPreviewCacheMaxEntries(budgets.decodedPreviewEntries);
  return budgets;
}
