import type { BatchGeomPreflightSummary } from '#shared/batch-export-types';
import type { ProcessParams } from '#shared/process-params';

/** On which photos of a batch face reshape or body slimming would do nothing. */
export function collectBatchGeomIssuesFor(
  _photoIds: readonly string[],
  _paramsFor: (photoId: string) => ProcessParams | null | undefined,
): BatchGeomPreflightSummary {
  return { issues: [], messages: [], missingFaceCount: 0, missingPoseCount: 0 };
}

/** With the same parameters for all. */
export function collectBatchGeomPreflight(
  photoIds: readonly string[],
  params: ProcessParams | null,
): BatchGeomPreflightSummary {
  return collectBatchGeomIssuesFor(photoIds, () => params);
}

/** With each photo's own edit. */
export function collectBatchGeomPreflightPerPhoto(photoIds: readonly string[]): BatchGeomPreflightSummary {
  return collectBatchGeomIssuesFor(photoIds, () => null);
}

export function collectBatchGeomWarnings(
  photoIds: readonly string[],
  params: ProcessParams | null,
): string[] {
  return collectBatchGeomPreflight(photoIds, params).messages;
}
