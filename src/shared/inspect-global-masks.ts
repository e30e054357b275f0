import type { LocalMaskSources } from './local-mask-types';
import type { MattePlane } from './matte-types';

export type InspectGlobalMaskPlane = MattePlane;

/** The open photo's masks over the whole displayed frame, never over one tile. */
export type InspectGlobalMasks = Omit<LocalMaskSources, 'faceGeoms'>;

export const inspectGlobalMasksPresent = ({ personMask, skyMatte, skinAlpha }: InspectGlobalMasks): boolean =>
  [personMask, skyMatte, skinAlpha].some((mask) => mask != null);

/** Null when the masks are those of another photo. */
export function pickInspectGlobalMasks({
  sessionSourcePath,
  requestSourcePath,
  masks: { personMask, skyMatte, skinAlpha, artifacts },
  revision,
}: {
  sessionSourcePath: string;
  requestSourcePath: string;
  masks: InspectGlobalMasks;
  revision: string;
}): { masks: InspectGlobalMasks; revision: string } | null {
  if (sessionSourcePath !== requestSourcePath) return null;
  return { masks: { personMask, skyMatte, skinAlpha, ...(artifacts && { artifacts }) }, revision };
}
