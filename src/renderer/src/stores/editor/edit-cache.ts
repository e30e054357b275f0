export function flushCurrentPhotoEdits() {}

export async function persistCurrentPhotoEditsNow() {}

/** Answers the photos whose edit could not be saved. */
export async function persistAllPendingPhotoEditsNow(): Promise<string[]> {
  return [];
}

export interface ClearPhotoCacheOptions {
  /** Says nothing about it. */
  silent?: boolean;
  /** Leaves the open photo as it is on the screen. */
  skipLiveReset?: boolean;
}

export async function clearPhotoSoftwareCache(_photoId: string, _options?: ClearPhotoCacheOptions) {}
