import { createHash, randomUUID } from 'node:crypto';
import type { DecodedPreview } from '#shared/decode-types';
import type { RawDecodeOptions } from '#shared/editor-types';
import type { AiAesthetic } from '#shared/layered-color-grade';
import type { RgbFrame } from '#shared/pixel-frames';
import { isPreviewSessionMatch } from '#shared/portrait-geometry-protocol';
import { SESSION_MISMATCH } from '#shared/preview-session-types';
import type { ProcessParams } from '#shared/process-params';
import type { PreviewStageReport } from '#shared/preview-stage';
import type { Rect, Size } from '#shared/rect';
import type { AutoColor } from '../auto-color';
import type { PhotoFindings } from '../findings/photo-findings';
import type { StageCache } from '../stages/stage-cache';
import type { DragPicture } from './drag-picture';

/** The photo that the editor shows, as one decode of it. What is replaced here is replaced whole. */
export interface Session {
  previewSessionId: string;
  sourcePath: string;
  longEdge: number;
  raw: Required<RawDecodeOptions>;
  preview: DecodedPreview;
  sourceSize: Size;
  findings: PhotoFindings;

  /** What AI colour made of the decode; renders then start from it. */
  autoColorBase: { rgb: Float32Array; colour: AutoColor; aiAesthetic: AiAesthetic } | null;

  stages: StageCache;
  lastReport: PreviewStageReport | null;
  /** Makes the cached outputs of the last full frame anew. */
  gradeAgain: (() => Promise<unknown>) | null;
  /** The edit of that frame. */
  lastParams: ProcessParams | null;
  /** The newest one, with what it was made from, or is being made. */
  dragPicture: { of: Float32Array; area: Rect; made: Promise<DragPicture>; frame?: RgbFrame } | null;
}

export const NO_SESSION = 'no active preview session';

let active: Session | null = null;

export const activeSession = () => active;
export const getPreviewSessionId = () => active?.previewSessionId ?? null;

export function commitSession(session: Session) {
  active = session;
}

/** For the session that the id names; without one, for the active session. */
export function sessionFor(previewSessionId: string | null | undefined): Session {
  if (!isPreviewSessionMatch(previewSessionId, getPreviewSessionId())) throw new Error(SESSION_MISMATCH);
  if (!active) throw new Error(NO_SESSION);
  return active;
}

/**
 * For work on the open photo that outlives its sessions: an older session of the same photo counts as the
 * active one.
 */
export function sessionOfPhoto(previewSessionId: string | null | undefined): Session {
  if (!active) throw new Error(NO_SESSION);
  if (previewSessionId != null && !previewSessionId.startsWith(`${photoMark(active.sourcePath)}-`)) {
    throw new Error(SESSION_MISMATCH);
  }
  return active;
}

/** The id also tells the photo, so that even the one of a replaced session still names it. */
export const mintSessionId = (sourcePath: string) => `${photoMark(sourcePath)}-${randomUUID()}`;

const photoMark = (sourcePath: string) => createHash('sha256').update(sourcePath).digest('hex').slice(0, 16);
