import type { EditGeometry } from './editor-types';
import type { ExportImageFormat } from './export-types';
import type { ExportWatermark } from './export-watermark';
import type { FacePlace } from './faces-by-place';
import type { AiAesthetic, ManualDelta } from './layered-color-grade';
import type { ProcessParams } from './process-params';
import type { ProcessingFailureReason } from './processing-failure';

/** Each photo's own edit, the open photo's edit for all, or AI colour made for each photo alone. */
export type BatchExportMode = 'perPhotoEdits' | 'sameParams' | 'perImageAutoColor';

export interface BatchExportRequest {
  jobId: string;
  /** In export order; never empty. */
  sourcePaths: string[];
  /** In the same order. They tell whose edits are meant: a file may be in several projects. */
  photoIds?: string[];
  mode: BatchExportMode;
  /** The open photo's edit: with "sameParams" only, as are the next two fields and the recipe. */
  params?: ProcessParams;
  /** Where its faces lie: what single ones have goes to those in the same places. */
  facePlaces?: readonly FacePlace[];
  geometry?: EditGeometry;
  format: ExportImageFormat;
  /** 1..100; formats without a quality ignore it. */
  quality: number;
  watermark?: ExportWatermark;
  /** With a watermark only: each photo is written a second time without it. */
  alsoExportClean: boolean;
  /** Without a folder the user is asked. */
  destDir?: string;
  /** What the user was told before the start; never empty. */
  geomPreflight?: BatchGeomIssue[];
  recipe?: BatchGradeRecipe;
}

/** What the page has to know of a job to follow it. */
export type BatchExportPhotos = Pick<BatchExportRequest, 'jobId' | 'sourcePaths' | 'photoIds'>;

/** The open photo's colour layers. */
export interface BatchGradeRecipe {
  autoColorApplied: boolean;
  manualDelta?: ManualDelta;
  aiAesthetic?: AiAesthetic | null;
}

/** Sent after each photo. */
export type BatchExportProgress = BatchExportItemResult & {
  jobId: string;
  /** This photo included. */
  completed: number;
  total: number;
};

export type BatchExportItemResult =
  | {
      sourcePath: string;
      status: 'success';
      /** The file with the watermark, when there is one. */
      destPath: string;
      /** The second file, without the watermark. */
      cleanPath?: string;
      /** One text for each effect that could not be applied. */
      warnings?: string[];
    }
  | { sourcePath: string; status: 'error'; error: string };

export interface BatchExportSummary {
  destDir: string;
  /** Every photo asked for, also after a cancel. */
  total: number;
  succeeded: number;
  failed: number;
  /** Written photos with a warning. */
  warned: number;
  cancelled: boolean;
  /** The photos that were started, in request order. */
  results: BatchExportItemResult[];
}

/** What a photo's saved edit tells the batch. */
export interface BatchPhotoEdit {
  params: ProcessParams;
  geometry: EditGeometry;
  autoColorApplied: boolean;
  manualDelta?: ManualDelta;
}

/** The open photo's edit, for "sameParams". */
export interface BatchSharedGrade {
  params: ProcessParams;
  geometry: EditGeometry;
  recipe: BatchGradeRecipe | null;
}

export interface BatchPhotoGradePlan {
  /** Null: the source as it is. */
  params: ProcessParams | null;
  /** Null: neither turned nor cropped. */
  geometry: EditGeometry | null;
  /** When set, colour is rebuilt from the photo's own AI layer and this. */
  manualDelta: ManualDelta | null;
}

/** A photo on which face reshape or body slimming would do nothing. */
export interface BatchGeomIssue {
  photoId: string;
  code: Extract<ProcessingFailureReason, 'MISSING_FACE_GEOM' | 'MISSING_BODY_POSE'>;
  reason: ProcessingFailureReason;
}

export interface BatchGeomPreflightSummary {
  issues: BatchGeomIssue[];
  /** For the user: at most one for faces and one for poses. */
  messages: string[];
  missingFaceCount: number;
  missingPoseCount: number;
}

export function summarizeBatchGeomIssues(issues: BatchGeomIssue[]): BatchGeomPreflightSummary {
  const count = (code: BatchGeomIssue['code']) => issues.filter((issue) => issue.code === code).length;
  const missingFaceCount = count('MISSING_FACE_GEOM');
  const missingPoseCount = count('MISSING_BODY_POSE');
  const messages: string[] = [];
  if (missingFaceCount > 0) {
    messages.push(`${missingFaceCount} 张缺少人脸关键点，美型不会生效（请先打开并进入人像美型页完成检测）`);
  }
  if (missingPoseCount > 0) {
    messages.push(`${missingPoseCount} 张缺少人体姿态，瘦身不会生效（请先打开并进入瘦身页完成检测）`);
  }
  return { issues, messages, missingFaceCount, missingPoseCount };
}
