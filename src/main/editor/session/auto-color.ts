import type { AutoColorAnswer } from '#shared/auto-color-types';
import { aestheticFromAutoColorParams } from '#shared/layered-color-grade';
import { SESSION_CHANGED } from '#shared/preview-session-types';
import { reportAiFailure } from '../../ai/report-failure';
import { applyAutoColor, autoColorParams, lookAt, predictAutoColor, startAutoColor } from '../auto-color';
import { autoColorConditions } from '../auto-color-raw';
import { activeSession, NO_SESSION, sessionOfPhoto } from './state';

export function prepareAutoColor() {
  startAutoColor();
  const session = activeSession();
  // The run itself tells what fails.
  if (session) lookAt(session.preview).catch(() => {});
}

/** The run whose result is wanted. */
let newest: object | null = null;

/** Renders start from what it makes of the decode. An overtaken run is no failure of the AI, and ends in an error. */
export async function runAutoColor(previewSessionId?: string): Promise<AutoColorAnswer> {
  if (!activeSession()) return reportAiFailure(new Error(NO_SESSION));
  const session = sessionOfPhoto(previewSessionId);
  const run = (newest = {});
  const checkWanted = () => {
    if (session !== activeSession() || run !== newest) throw new Error(SESSION_CHANGED);
  };
  const { preview } = session;
  try {
    const colour = await predictAutoColor(preview, autoColorConditions(preview.raw));
    checkWanted();
    const rgb = await applyAutoColor(colour, preview);
    checkWanted();
    const params = autoColorParams(colour);
    session.autoColorBase = { rgb, colour, aiAesthetic: aestheticFromAutoColorParams(params) };
    return { ok: true, params };
  } catch (error) {
    checkWanted();
    return reportAiFailure(error);
  }
}

/** Renders start from the decode again. */
export function clearAutoColor() {
  newest = null;
  const session = activeSession();
  if (session) session.autoColorBase = null;
}
