import type {
  BatchExportMode,
  BatchGeomIssue,
  BatchGeomPreflightSummary,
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

export function summarizeBatchGeomIssues(issues: BatchGeomIssue[]): BatchGeomPreflightSummary {
  const count = (code: BatchGeomIssue['code']) => issues.filter((issue) => issue.code === code).length;
  const missingFaceCount = count('MISSING_FACE_GEOM');
  const missingPoseCount = count('MISSING_BODY_POSE');
  const messages = [];
  if (missingFaceCount > 0) {
    messages.push(`${missingFaceCount} 张缺少人脸关键点，美型不会生效（请先打开并进入人像美型页完成检测）`);
  }
  if (missingPoseCount > 0) {
    messages.push(`${missingPoseCount} 张缺少人体姿态，瘦身不会生效（请先打开并进入瘦身页完成检测）`);
  }
  return { issues, messages, missingFaceCount, missingPoseCount };
}
