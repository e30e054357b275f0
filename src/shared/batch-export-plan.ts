import type {
  BatchExportMode,
  BatchPhotoEdit,
  BatchPhotoGradePlan,
  BatchSharedGrade,
} from './batch-export-types';
import { identityManualDelta } from './layered-color-grade';

/** A photo's grade: its own or the open photo's, never a mixture. */
export function resolveBatchPhotoGrade(
  mode: Exclude<BatchExportMode, 'perImageAutoColor'>,
  shared: BatchSharedGrade | null,
  edit: BatchPhotoEdit | null,
): BatchPhotoGradePlan {
  if (mode === 'sameParams' && shared) {
    const { params, geometry, recipe } = shared;
    const manualDelta = recipe?.autoColorApplied ? (recipe.manualDelta ?? identityManualDelta()) : null;
    return { params, geometry, manualDelta };
  }
  if (!edit) return { params: null, geometry: null, manualDelta: null };
  const { params, geometry, autoColorApplied, manualDelta } = edit;
  return { params, geometry, manualDelta: autoColorApplied ? (manualDelta ?? identityManualDelta()) : null };
}
