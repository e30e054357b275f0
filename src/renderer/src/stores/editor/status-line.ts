import { state } from './state';

const SHOWN_MS = 3500;

let clearTimer: ReturnType<typeof setTimeout> | undefined;

/** The newest call alone counts. */
export function scheduleClearSyncStatus(delayMs = SHOWN_MS) {
  clearTimeout(clearTimer);
  clearTimer = setTimeout(clearSyncStatusMessage, delayMs);
}

export function clearSyncStatusMessage() {
  state.syncStatusMessage = null;
}
