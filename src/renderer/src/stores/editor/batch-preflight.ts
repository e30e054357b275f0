import {
  summarizeBatchGeomIssues,
  type BatchGeomIssue,
  type BatchGeomPreflightSummary,
} from '#shared/batch-export-types';
import { facePlacesOf } from '#shared/faces-by-place';
import type { ProcessParams } from '#shared/process-params';
import { stageEntry } from '#shared/stages';
import { geometryForOthers } from './framing';
import { captureLiveEdit, editedPhoto } from './live-edit';
import { cachedPhotoEdit } from './photo-edit-cache';
import { state } from './state';

const knownEdit = (photoId: string) =>
  editedPhoto()?.id === photoId ? captureLiveEdit() : cachedPhotoEdit(photoId);

/** The open photo's edit, for all photos of a batch; none while no photo is open. */
export function sharedBatchGrade() {
  const edit = captureLiveEdit();
  if (!edit) return null;
  const { params, autoColorApplied, manualDelta, aiAesthetic } = edit;
  return {
    params,
    facePlaces: facePlacesOf(edit),
    geometry: geometryForOthers(state.geometry),
    recipe: { autoColorApplied, manualDelta, aiAesthetic },
  };
}

/** On which photos of a batch face reshape or body slimming would do nothing. */
export function collectBatchGeomIssuesFor(
  photoIds: readonly string[],
  paramsFor: (photoId: string) => ProcessParams | null | undefined,
): BatchGeomPreflightSummary {
  const issues: BatchGeomIssue[] = [];
  const add = (photoId: string, code: BatchGeomIssue['code']) => issues.push({ photoId, code, reason: code });
  for (const photoId of photoIds) {
    const params = paramsFor(photoId);
    if (!params) continue;
    const edit = knownEdit(photoId);
    if (stageEntry('reshape').hasWork(params) && !edit?.faceGeoms?.length) add(photoId, 'MISSING_FACE_GEOM');
    if (stageEntry('body').hasWork(params) && !edit?.bodyPose) add(photoId, 'MISSING_BODY_POSE');
  }
  return summarizeBatchGeomIssues(issues);
}

/** With the same parameters for all. */
export function collectBatchGeomPreflight(
  photoIds: readonly string[],
  params: ProcessParams | null,
): BatchGeomPreflightSummary {
  return collectBatchGeomIssuesFor(photoIds, () => params);
}

/** With each photo's own edit, as far as it was seen in this run. */
export function collectBatchGeomPreflightPerPhoto(photoIds: readonly string[]): BatchGeomPreflightSummary {
  return collectBatchGeomIssuesFor(photoIds, (photoId) => knownEdit(photoId)?.params);
}

export function collectBatchGeomWarnings(
  photoIds: readonly string[],
  params: ProcessParams | null,
): string[] {
  return collectBatchGeomPreflight(photoIds, params).messages;
}
