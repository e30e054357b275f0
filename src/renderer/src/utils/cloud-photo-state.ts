import { WORKFLOW_STATUSES, type CloudPhotoState } from '#shared/cloud-link-types';

export interface CloudPhotoFacts {
  fileName: string;
  /** Null when the file is missing on this machine. */
  localPath: string | null;
  /** The photo has been exported. */
  hasEditParams: boolean;
  /** In the form that `fileName` has. */
  uploadedFileNames: ReadonlySet<string>;
  /** What the album service says of the photo. */
  serverStatus?: string | null;
}

export function normalizeWorkflowStatus(status: string | null | undefined): CloudPhotoState | null {
  return WORKFLOW_STATUSES.find((known) => known === status?.trim()) ?? null;
}

/** The service's word counts more than all that is known here. */
export function deriveCloudPhotoState(photo: CloudPhotoFacts): CloudPhotoState {
  const told = normalizeWorkflowStatus(photo.serverStatus);
  if (told) return told;
  const fileName = photo.fileName.trim();
  if (!fileName) return 'cloudPending';
  if (photo.uploadedFileNames.has(fileName)) return 'uploaded';
  if (!photo.localPath) return 'cloudPending';
  return photo.hasEditParams ? 'retouchedPending' : 'localPending';
}

export function countByCloudPhotoState(states: readonly CloudPhotoState[]): Record<CloudPhotoState, number> {
  const counts = { cloudPending: 0, localPending: 0, retouchedPending: 0, uploaded: 0 };
  for (const state of states) counts[state]++;
  return counts;
}

/** The time is in seconds, now in milliseconds. Null for a time that is unknown or still to come. */
export function backlogAgeSeconds(
  oldestPendingCtime: number | null | undefined,
  nowMs = Date.now(),
): number | null {
  if (!oldestPendingCtime || !Number.isFinite(oldestPendingCtime) || oldestPendingCtime < 0) return null;
  const age = Math.floor(nowMs / 1000) - Math.floor(oldestPendingCtime);
  return age >= 0 ? age : null;
}

export function backlogText(seconds: number): string {
  const units: [name: string, seconds: number][] = [
    ['天', 86400],
    ['小时', 3600],
    ['分钟', 60],
  ];
  const [name, size] = units.find(([, least]) => seconds >= least) ?? ['秒', 1];
  return `${Math.floor(seconds / size)} ${name}`;
}

/** Null when there is nothing to tell. */
export function machineTip(boundMachineCount: number | null | undefined): string | null {
  if (!boundMachineCount || boundMachineCount < 1) return null;
  return `当前${boundMachineCount > 1 ? '有' : ''} ${boundMachineCount} 台机器绑定本相册`;
}
