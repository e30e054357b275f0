import { editFileTrouble } from './photo-edit-cache';
import { state } from './state';

const SHOWN_MS = 3500;

let clearTimer: ReturnType<typeof setTimeout> | undefined;

export function tellStatus(text: string) {
  state.syncStatusMessage = text;
}

/** The newest call alone counts. What is still wrong then stays, or comes back. */
export function scheduleClearSyncStatus(delayMs = SHOWN_MS) {
  clearTimeout(clearTimer);
  clearTimer = setTimeout(() => (state.syncStatusMessage = editFileTrouble()), delayMs);
}

export function clearSyncStatusMessage() {
  state.syncStatusMessage = null;
}
