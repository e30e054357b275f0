/*
 * Has findings looked for on a session's own preview and kept with that session, either for a
 * caller that holds the session or ahead of need by its id.
 */
import type { FindingName } from '#shared/findings';
import { isPreviewSessionMatch } from '#shared/portrait-geometry-protocol';
import { getPreviewSessionId, sessionFor, type Session } from './state';

export { SKY_MATTING_CANCELLED } from '../sky-matting-process-host';

export const ensureFindings = ({ findings, preview }: Session, ...names: FindingName[]) =>
  findings.ensure(names, preview);

export const ensureHairMatte = (session: Session) => ensureFindings(session, 'person');
export const ensureSkyMatte = (session: Session) => ensureFindings(session, 'sky');

export const prefetchHairMatte = (previewSessionId?: string) => prefetch(previewSessionId, 'person');
/** With all that a new sky needs. */
export const prefetchSkyMatte = (previewSessionId?: string) => prefetch(previewSessionId, 'sky', 'skyBorder');

async function prefetch(previewSessionId: string | undefined, ...names: FindingName[]) {
  // A request for a photo that is no longer open ends quietly, before any search starts. Failures
  // of the search itself still reach the caller.
  if (!isPreviewSessionMatch(previewSessionId, getPreviewSessionId())) return;
  await ensureFindings(sessionFor(previewSessionId), ...names);
}
