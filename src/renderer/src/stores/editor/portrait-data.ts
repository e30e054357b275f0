import type { BodyPoseGeom } from '#shared/body-pose';
import {
  extractBodySlimParams,
  hasAnyFaceReshapeWork,
  isBodySlimIdentity,
  SKIN_BEAUTY_KEYS,
  type ProcessParams,
} from '#shared/process-params';

/** What is known of the people in the open photo beside their faces, and how much of it the session has. */
export const portrait = {
  skinAlpha: null as { data: Float32Array; width: number; height: number } | null,
  bodyPose: null as BodyPoseGeom | null,
  /** Skin and pose are sent when the first has moved past the second. */
  mainEpoch: 0,
  mainSyncedEpoch: -1,
};

/** The session may have lost the skin and the pose, or never had them. */
export function markPortraitMainStale() {
  portrait.mainEpoch++;
}

/** Another photo has other people. */
export function forgetPortrait() {
  portrait.skinAlpha = null;
  portrait.bodyPose = null;
  markPortraitMainStale();
}

export const slimsBody = (params: ProcessParams) => !isBodySlimIdentity(extractBodySlimParams(params));

/** Whether a render needs the faces, the skin or the pose. */
export const needsPortraitData = (params: ProcessParams) =>
  hasAnyFaceReshapeWork(params) ||
  slimsBody(params) ||
  SKIN_BEAUTY_KEYS.some((key) => (params[key] ?? 0) > 0);
