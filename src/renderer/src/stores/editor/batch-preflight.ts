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
import { cachedPhotoEdit, forEachEdit } from './photo-edit-cache';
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

/** What can't be done where nobody was found. */
const [reshape, body] = [stageEntry('reshape'), stageEntry('body')];

/**
 * On which photos of a batch face reshape or body slimming would do nothing. The batch goes by the photos' edit files:
 * those that aren't in memory are read.
 */
export async function collectBatchGeomIssuesFor(
  photoIds: readonly string[],
  paramsFor: (photoId: string) => ProcessParams | null | undefined,
): Promise<BatchGeomPreflightSummary> {
  const issues: BatchGeomIssue[] = [];
  const add = (photoId: string, code: BatchGeomIssue['code']) => issues.push({ photoId, code, reason: code });
  await forEachEdit(photoIds, (photoId) => {
    const params = paramsFor(photoId);
    if (!params) return;
    const edit = knownEdit(photoId);
    if (reshape.hasWork(params) && !edit?.faceGeoms?.length) add(photoId, 'MISSING_FACE_GEOM');
    if (body.hasWork(params) && !edit?.bodyPose) add(photoId, 'MISSING_BODY_POSE');
  });
  return summarizeBatchGeomIssues(issues);
}

/** With the same parameters for all. */
export async function collectBatchGeomPreflight(
  photoIds: readonly string[],
  params: ProcessParams | null,
): Promise<BatchGeomPreflightSummary> {
  const needsPeople = params && (reshape.hasWork(params) || body.hasWork(params));
  return collectBatchGeomIssuesFor(needsPeople ? photoIds : [], () => params);
}

/** With each photo's own edit. */
export function collectBatchGeomPreflightPerPhoto(
  photoIds: readonly string[],
): Promise<BatchGeomPreflightSummary> {
  return collectBatchGeomIssuesFor(photoIds, (photoId) => knownEdit(photoId)?.params);
}

export async function collectBatchGeomWarnings(
  photoIds: readonly string[],
  params: ProcessParams | null,
): Promise<string[]> {
  return (await collectBatchGeomPreflight(photoIds, params)).messages;
}
