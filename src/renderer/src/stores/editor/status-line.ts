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

/** What was done: true until it is undone, and of no use on the next photo. */
let done: string | null = null;

export function tellDone(text: string) {
  state.syncStatusMessage = done = text;
}

export function withdrawDone() {
  if (done !== null && state.syncStatusMessage === done) state.syncStatusMessage = editFileTrouble();
  done = null;
}

export function clearSyncStatusMessage() {
  state.syncStatusMessage = null;
}
