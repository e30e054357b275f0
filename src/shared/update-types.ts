/** Downloaded and installed by the application, or by the user in the browser. */
export type UpdateDownloadChannel = 'in-app' | 'browser';

export interface UpdateOffer {
  version: string;
  channel: UpdateDownloadChannel;
  /** For the browser. */
  downloadUrl?: string;
  /** The user can't put it off. */
  forceUpdate?: boolean;
  notes?: string;
}

export type UpdateStatus =
  | { state: 'idle' | 'checking' | 'not-available' }
  | ({ state: 'available' | 'downloaded' } & UpdateOffer)
  /** `percent` runs from 0 to 100, with fractions. */
  | ({ state: 'downloading'; percent: number } & UpdateOffer)
  /** With the offer that was known when it failed. */
  | { state: 'error'; message: string; offer?: UpdateOffer };

/** The answer of an action that can fail with a word to the user. */
export interface AppActionResult {
  ok: boolean;
  message?: string;
}

/** A window event: the update dialog shows the current offer, put off or not. */
export const FORCE_SHOW_EVENT = 'pellux:force-update-dialog';

type ActionableStatus = Extract<UpdateStatus, UpdateOffer>;

/** The user can do something about it now. */
export function isActionableUpdateStatus(status: UpdateStatus): status is ActionableStatus {
  return status.state === 'available' || status.state === 'downloading' || status.state === 'downloaded';
}

export function readUpdateOffer(status: UpdateStatus): UpdateOffer | null {
  if (status.state === 'error') return status.offer ?? null;
  if (!isActionableUpdateStatus(status)) return null;
  const { version, channel, downloadUrl, forceUpdate, notes } = status;
  return {
    version,
    channel,
    ...(downloadUrl && { downloadUrl }),
    ...(forceUpdate && { forceUpdate }),
    ...(notes && { notes }),
  };
}
