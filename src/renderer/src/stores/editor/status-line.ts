import { editFileTrouble } from './photo-edit-cache';
import { state } from './state';

const SHOWN_MS = 3500;
/** Long enough to read how to go on, and to do it. */
const OUTCOME_SHOWN_MS = 8000;

let clearTimer: ReturnType<typeof setTimeout> | undefined;
let outcomeTimer: ReturnType<typeof setTimeout> | undefined;

/** The newest call alone counts. What is still wrong then stays, or comes back. */
export function scheduleClearSyncStatus(delayMs = SHOWN_MS) {
  clearTimeout(clearTimer);
  clearTimer = setTimeout(() => (state.syncStatusMessage = editFileTrouble()), delayMs);
}

/** Goes by itself, and never takes another text with it. */
export function tellOutcome(text: string) {
  state.syncStatusMessage = text;
  clearTimeout(outcomeTimer);
  outcomeTimer = setTimeout(() => {
    if (state.syncStatusMessage === text) state.syncStatusMessage = editFileTrouble();
  }, OUTCOME_SHOWN_MS);
}

export function clearSyncStatusMessage() {
  state.syncStatusMessage = null;
}
