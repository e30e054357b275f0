import { MIB } from '#shared/byte-units';
import { isRawDecodeSource, isRawDenoiseMode, isRawWbMode } from '#shared/editor-types';
import {
  GRADE_SCHEMA_VERSION,
  hydratePersistedLayers,
  migrateV1PhotoEdit,
  type GradeSnapshot,
} from '#shared/layered-color-grade';
import {
  deserializeBodyPose,
  deserializeFaceGeoms,
  serializeBodyPose,
  serializeFaceGeoms,
} from '#shared/persisted-geom';
import type { PersistedPhotoEdit, PhotoEditSnapshot } from '#shared/photo-edit-types';
import type { ProcessParams } from '#shared/process-params';
import { buildReshapeEngineBinding, normalizeParamsForReshapeReplay } from '#shared/reshape-engine';

/** What outlives the photo's being open. */
export const MAX_SAVED_UNDO_STEPS = 30;
/** Painted masks can make a single step weigh megabytes. */
const MAX_SAVED_UNDO_BYTES = 4 * MIB;

export function snapshotToPersisted(edit: PhotoEditSnapshot): PersistedPhotoEdit {
  const { params, faceGeoms, bodyPose } = edit;
  const steps = newestStepsThatFit(edit.undoHistory ?? []);
  return {
    params,
    geometry: edit.geometry,
    autoColorApplied: edit.autoColorApplied,
    cropCommitted: edit.cropCommitted,
    pendingAutoColorReplay: edit.pendingAutoColorReplay,
    ...(steps.length > 0 && { undoHistory: steps.map((step) => step.params), undoHistoryV2: steps }),
    gradeSchemaVersion: GRADE_SCHEMA_VERSION,
    manualDelta: edit.manualDelta,
    aiAesthetic: edit.aiAesthetic,
    ...(faceGeoms?.length && { faceGeoms: serializeFaceGeoms(faceGeoms) }),
    ...(edit.foundFaceGroups && { foundFaceGroups: edit.foundFaceGroups }),
    ...(bodyPose && { bodyPose: serializeBodyPose(bodyPose) }),
    awaitedFaces: edit.awaitedFaces,
    rawSource: edit.rawSource,
    rawWbMode: edit.rawWbMode,
    lensCorrect: edit.lensCorrect,
    rawDenoiseMode: edit.rawDenoiseMode,
    reshapeEngine: buildReshapeEngineBinding(params),
    ...(edit.takenSyncs?.length && { takenSyncs: edit.takenSyncs }),
    updatedAt: Date.now(),
  };
}

function newestStepsThatFit(history: readonly GradeSnapshot[]): GradeSnapshot[] {
  const steps = history.slice(-MAX_SAVED_UNDO_STEPS);
  let bytes = 0;
  // Each step's parameters stand in the file twice.
  const firstThatFits = steps.findLastIndex(
    (step) => (bytes += jsonBytes(step) + jsonBytes(step.params)) > MAX_SAVED_UNDO_BYTES,
  );
  return steps.slice(firstThatFits + 1);
}

/** Such as a layer or a stroke. A list of plain points is written out at once. */
const holdsRecords = (value: unknown) =>
  typeof value === 'object' &&
  value !== null &&
  Object.values(value).some((part) => typeof part === 'object' && part !== null);

const knownBytes = new WeakMap<object, number>();
const encoder = new TextEncoder();

/** Steps share what did not change between them: no record is measured twice. */
function jsonBytes(value: unknown): number {
  if (typeof value !== 'object' || value === null) return JSON.stringify(value)?.length ?? 0;
  const known = knownBytes.get(value);
  if (known !== undefined) return known;
  const bytes = !Array.isArray(value)
    ? Object.entries(value).reduce((sum, [key, field]) => sum + key.length + 4 + jsonBytes(field), 2)
    : value.some(holdsRecords)
      ? value.reduce<number>((sum, item) => sum + 1 + jsonBytes(item), 2)
      : encoder.encode(JSON.stringify(value)).length;
  knownBytes.set(value, bytes);
  return bytes;
}

export function persistedToSnapshot(stored: PersistedPhotoEdit): PhotoEditSnapshot {
  const { autoColorApplied } = stored;
  const replay = normalizeParamsForReshapeReplay(stored.params, stored.reshapeEngine);
  const { params, manualDelta, aiAesthetic } = hydratePersistedLayers({ ...stored, params: replay.params });
  const steps = stored.undoHistoryV2?.length
    ? stored.undoHistoryV2
    : normalizeUndoHistory(stored.undoHistory, autoColorApplied);
  return {
    params,
    manualDelta,
    aiAesthetic,
    geometry: stored.geometry,
    autoColorApplied,
    cropCommitted: stored.cropCommitted,
    pendingAutoColorReplay: stored.pendingAutoColorReplay,
    undoHistory: stored.reshapeEngine ? steps : steps.map(withReshapeOfItsTime),
    faceGeoms: deserializeFaceGeoms(stored.faceGeoms),
    foundFaceGroups: stored.foundFaceGroups ?? null,
    bodyPose: deserializeBodyPose(stored.bodyPose),
    awaitedFaces: stored.awaitedFaces,
    ...(isRawDecodeSource(stored.rawSource) && { rawSource: stored.rawSource }),
    ...(isRawWbMode(stored.rawWbMode) && { rawWbMode: stored.rawWbMode }),
    ...(typeof stored.lensCorrect === 'boolean' && { lensCorrect: stored.lensCorrect }),
    ...(isRawDenoiseMode(stored.rawDenoiseMode) && { rawDenoiseMode: stored.rawDenoiseMode }),
    reshapeEngine: replay.reshapeEngine,
    takenSyncs: stored.takenSyncs,
  };
}

/** A step back must not reshape the faces anew. */
const withReshapeOfItsTime = (step: GradeSnapshot): GradeSnapshot => ({
  ...step,
  params: normalizeParamsForReshapeReplay(step.params, null).params,
});

/** Older files hold the steps' parameters alone. */
export function normalizeUndoHistory(stored: unknown, autoColorApplied: boolean): GradeSnapshot[] {
  if (!Array.isArray(stored)) return [];
  return (stored as (GradeSnapshot | ProcessParams)[]).map((step) =>
    isGradeSnapshot(step)
      ? step
      : { params: step, ...layersOfStep(step, autoColorApplied), autoColorApplied },
  );
}

/** Divided as the edit itself is: its AI colour must not count twice. */
function layersOfStep(step: ProcessParams, autoColorApplied: boolean) {
  const { manualDelta, aiAesthetic } = migrateV1PhotoEdit(step, autoColorApplied);
  return { manualDelta, aiAesthetic };
}

const isGradeSnapshot = (value: object): value is GradeSnapshot =>
  'params' in value && 'manualDelta' in value && 'autoColorApplied' in value;

/** Entries written for a photo that is not open may lack the layers. */
export function layersFromCachedEdit(edit: PhotoEditSnapshot) {
  return hydratePersistedLayers({ ...edit, gradeSchemaVersion: edit.manualDelta ? GRADE_SCHEMA_VERSION : 1 });
}
