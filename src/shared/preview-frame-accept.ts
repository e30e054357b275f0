import type { PreviewPass } from './portrait-geometry-protocol';

/** A finished render beside the editor's state at its arrival. Photo and request ids are empty when none. */
export interface PreviewFrameAcceptInput {
  startedSeq: number;
  currentSeq: number;
  requestedPhotoId: string;
  currentPhotoId: string;
  requestId: string;
  latestRequestId: string;
  /** What the frame echoes. */
  frameRequestId?: string;
  framePass?: PreviewPass;
  frameParamsRevision?: string;
  /** What the editor would ask for next. */
  currentPass: PreviewPass;
  currentParamsRevision: string;
}
