import type { AiFailure } from '#shared/ai-runtime';
import { aestheticFromAutoColorParams, type AiAesthetic } from '#shared/layered-color-grade';
import { isOvertaken } from '#shared/preview-session-types';
import { failureFromUnknown, unwrapAutoColorIpc } from '../../lib/auto-color-ipc';
import { counters, sameNavigation } from './counters';
import { flushCurrentPhotoEdits } from './edit-cache';
import { liveParams } from './live-edit';
import { syncParamsFromLayers } from './params';
import { renderEdit } from './render-schedule';
import { state } from './state';
import { commitImmediateUndo } from './undo';

/** Answers whether it worked; if not, the AI card tells why. */
export async function runAutoColor(): Promise<boolean> {
  const current = sameNavigation();
  const done = await rebuildAutoColorBase();
  if (done && current()) await renderEdit();
  return done;
}

/**
 * Lets the AI look at the photo as it is decoded now. The manual work stays, and a failure leaves what an
 * earlier run has found.
 */
export async function rebuildAutoColorBase({ recordUndo = true } = {}): Promise<boolean> {
  if (!liveParams() || state.autoColorStatus === 'running') return false;
  const current = sameNavigation();
  const wasApplied = state.autoColorApplied;
  state.autoColorStatus = 'running';
  state.autoColorError = null;
  state.autoColorFailure = null;
  try {
    const aiAesthetic = await installAutoColorBase();
    if (!current()) return false;
    if (wasApplied && !state.autoColorApplied) {
      // The user has taken it back meanwhile.
      state.autoColorStatus = 'idle';
      await clearAutoColorBase();
      return false;
    }
    if (recordUndo) commitImmediateUndo();
    state.aiAesthetic = aiAesthetic;
    state.autoColorApplied = true;
    state.autoColorStatus = 'idle';
    counters.pendingAutoColorReplay = false;
    syncParamsFromLayers();
    flushCurrentPhotoEdits();
    return true;
  } catch (failure) {
    if (!current()) return false;
    if (isOvertaken(failure)) {
      state.autoColorStatus = 'idle';
      return false;
    }
    console.error('[editor] rebuildAutoColorBase failed:', failure);
    state.autoColorStatus = 'error';
    rememberAutoColorFailure(failure);
    return false;
  }
}

/** From now on the session grades on the AI's base. */
async function installAutoColorBase(): Promise<AiAesthetic> {
  const answer = await api.editor.runAutoColor(counters.previewSessionId ?? undefined);
  return aestheticFromAutoColorParams(unwrapAutoColorIpc(answer));
}

export async function clearAutoColorBase() {
  try {
    await api.editor.clearAutoColor();
  } catch (failure) {
    console.error('[editor] clearAutoColor failed:', failure);
  }
}

export const rememberAutoColorFailure = (failure: unknown) =>
  keepAutoColorFailure(failureFromUnknown(failure));

export function keepAutoColorFailure(failure: AiFailure) {
  state.autoColorFailure = failure;
  state.autoColorError = failure.message;
}
