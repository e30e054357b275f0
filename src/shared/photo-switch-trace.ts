export type PhotoSwitchTraceFields = Record<string, string | number | boolean | null | undefined>;

export const PHOTO_SWITCH_TRACE_TAG = '[photo-switch]';

export function formatPhotoSwitchTrace(event: string, fields: PhotoSwitchTraceFields = {}): string {
  const pairs = Object.entries(fields)
    .filter(([, value]) => value !== undefined)
    .map(([key, value]) => `${key}=${value}`);
  return [PHOTO_SWITCH_TRACE_TAG, event, ...pairs].join(' ');
}

export function logPhotoSwitchTrace(event: string, fields?: PhotoSwitchTraceFields) {
  console.info(formatPhotoSwitchTrace(event, fields));
}
