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

/** Whether a frame that has just arrived still shows what the user wants to see. */
export function shouldPresentPreviewFrame(input: PreviewFrameAcceptInput): boolean {
  const { requestId, frameRequestId = requestId } = input;
  const { currentParamsRevision, frameParamsRevision = currentParamsRevision } = input;
  return (
    input.startedSeq === input.currentSeq &&
    input.requestedPhotoId === input.currentPhotoId &&
    requestId === input.latestRequestId &&
    requestId === frameRequestId &&
    frameParamsRevision === currentParamsRevision &&
    // A late refine never covers the frame of a newer edit.
    (input.framePass !== 'refine' || input.currentPass === 'refine')
  );
}
