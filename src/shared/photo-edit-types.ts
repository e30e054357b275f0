import type { BodyPoseGeom } from './body-pose';
import type { EditGeometry, PhotoRawChoices } from './editor-types';
import type { FaceGeom } from './face-geom';
import type { AwaitedFaces, FacePlace } from './faces-by-place';
import type { AiAesthetic, GRADE_SCHEMA_VERSION, GradeSnapshot, ManualDelta } from './layered-color-grade';
import type { PersistedBodyPose, PersistedFaceGeom } from './persisted-geom';
import type { FaceReshapePersonGroup, ProcessParams } from './process-params';
import type { ReshapeEngineBinding } from './reshape-engine';

interface PhotoEditBase extends PhotoRawChoices {
  /** The layered colour keys hold the sum of both layers. */
  params: ProcessParams;
  geometry: EditGeometry;
  autoColorApplied: boolean;
  /** The crop has been confirmed. */
  cropCommitted: boolean;
  /** The photo was given AI colour as something still to be run on it. */
  pendingAutoColorReplay?: boolean;
  manualDelta?: ManualDelta;
  aiAesthetic?: AiAesthetic | null;
  /** Which of the faces' tags the classifier gave, by their numbers. */
  foundFaceGroups?: Readonly<Record<string, FaceReshapePersonGroup>> | null;
  reshapeEngine?: ReshapeEngineBinding;
  /** Only while the photo's own faces aren't known. */
  awaitedFaces?: AwaitedFaces;
  /** The kept syncs that the edit holds, or held before it was changed again. */
  takenSyncs?: readonly string[];
}

/** One photo's edit as the editor remembers it. */
export interface PhotoEditSnapshot extends PhotoEditBase {
  /** Oldest first. */
  undoHistory?: readonly GradeSnapshot[];
  faceGeoms?: readonly FaceGeom[] | null;
  bodyPose?: BodyPoseGeom | null;
}

/** One photo's edit file. */
export interface PersistedPhotoEdit extends PhotoEditBase {
  gradeSchemaVersion: typeof GRADE_SCHEMA_VERSION;
  /** The newest steps, oldest first. */
  undoHistoryV2?: GradeSnapshot[];
  /** The same steps' parameters alone; read where the list above is missing. */
  undoHistory?: ProcessParams[];
  faceGeoms?: PersistedFaceGeom[];
  bodyPose?: PersistedBodyPose;
  /** When the record was made, in ms. */
  updatedAt: number;
}

/** What copy, sync and paste carry: plain data, the same record for however many photos. */
export interface EditSyncSnapshot
  extends
    Required<Pick<PhotoEditBase, 'params' | 'geometry' | 'autoColorApplied' | 'cropCommitted'>>,
    Required<Pick<PhotoEditBase, 'manualDelta' | 'aiAesthetic'>>,
    PhotoRawChoices {
  /** Where the faces lie that the parameters name by their numbers. */
  facePlaces: readonly FacePlace[];
}
