import type { Api } from '#shared/bridge/channels';

declare global {
  /** The bridge to the main process. */
  const api: Api;

  interface WindowEventMap {
    /** What the page has stored could not be written to the disk. It is tried again. */
    'pellux:storage-failed': Event;
    /** The user wants to close the window; it stays open if the event is cancelled. */
    'pellux:close-wish': Event;
    /** The window closes once every promise given here has settled, or its time is up. */
    'pellux:before-close': CustomEvent<{ waitUntil(work: Promise<unknown>): void }>;
  }
}
