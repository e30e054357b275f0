import { isOneOf } from './is-one-of';
import { isRecord } from './is-record';
import { GRADE_SCHEMA_VERSION } from './layered-color-grade';
import type { PersistedPhotoEdit } from './photo-edit-types';
import { PREVIEW_PASSES, PREVIEW_SETTLE_REASONS, type RenderRequest } from './portrait-geometry-protocol';

/** Whether the main process takes a payload as it arrived from the page. */
export type Validation<Payload> = { ok: true; value: Payload } | { ok: false; reason: string };

/** Edit files are named after the id: letters, digits, "-" and "_" never lead out of their folder. */
export function validatePhotoId(photoId: unknown): Validation<string> {
  if (typeof photoId !== 'string' || !/^[\w-]+$/.test(photoId)) return refuse('photo id');
  return { ok: true, value: photoId };
}

/** The shape alone: what is inside a record is read leniently later. */
export function validatePersistedPhotoEdit(edit: unknown): Validation<PersistedPhotoEdit> {
  if (!isRecord(edit)) return refuse('edit');
  if (!isRecord(edit.params)) return refuse('params');
  if (!isRecord(edit.geometry)) return refuse('geometry');
  if (edit.gradeSchemaVersion !== GRADE_SCHEMA_VERSION) return refuse('gradeSchemaVersion');
  if (edit.manualDelta !== undefined && !isRecord(edit.manualDelta)) return refuse('manualDelta');
  return { ok: true, value: edit as unknown as PersistedPhotoEdit };
}

export function validateRenderPreviewRequest(request: unknown): Validation<RenderRequest> {
  if (!isRecord(request)) return refuse('render request');
  const { geometry, previewPass, settleReason, deferHeavyMattes, displayGeometry, view, packed } = request;
  if (!isText(request.renderRequestId)) return refuse('renderRequestId');
  if (!isText(request.paramsRevision)) return refuse('paramsRevision');
  if (!isRecord(geometry) || !isText(geometry.previewSessionId)) return refuse('geometry');
  if (previewPass !== undefined && !isOneOf(PREVIEW_PASSES, previewPass)) return refuse('previewPass');
  if (settleReason !== undefined && !isOneOf(PREVIEW_SETTLE_REASONS, settleReason))
    return refuse('settleReason');
  if (deferHeavyMattes !== undefined && deferHeavyMattes !== true) return refuse('deferHeavyMattes');
  if (displayGeometry !== undefined && !isRecord(displayGeometry)) return refuse('displayGeometry');
  if (view !== undefined && !isPart(view)) return refuse('view');
  if (packed !== undefined && packed !== true) return refuse('packed');
  return { ok: true, value: request as unknown as RenderRequest };
}

/** A rectangle within fractions. */
const isPart = (value: unknown) => {
  if (!isRecord(value)) return false;
  const sides = [value.x, value.y, value.width, value.height];
  if (!sides.every((side): side is number => Number.isFinite(side))) return false;
  const [x, y, width, height] = sides;
  return Math.min(x, y) >= 0 && Math.min(width, height) > 0 && Math.max(x + width, y + height) <= 1 + 1e-9;
};

const refuse = (what: string) => ({ ok: false as const, reason: `unusable ${what}` });
const isText = (value: unknown) => typeof value === 'string' && value !== '';
