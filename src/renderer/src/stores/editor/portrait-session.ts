import { serializeFaceGeoms } from '#shared/persisted-geom';
import {
  makeIdentityGeometryBinding,
  type PortraitGeometryBinding,
} from '#shared/portrait-geometry-protocol';
import { useWorkspaceStore } from '../workspace';
import { counters, sameNavigation } from './counters';
import { editedPhoto } from './live-edit';
import { portrait } from './portrait-data';
import { state } from './state';

export function currentGeometryBinding(): PortraitGeometryBinding | null {
  const photo = editedPhoto();
  const { previewWidth, previewHeight, previewLongEdge } = state;
  const { previewSessionId, geometryRevision } = counters;
  if (!photo || !previewSessionId || previewWidth <= 0 || previewHeight <= 0) return null;
  return makeIdentityGeometryBinding({
    projectId: useWorkspaceStore().activeProjectId ?? 'local',
    photoId: photo.id,
    sourceRevision: `${photo.mtimeMs}:${previewLongEdge}`,
    previewSessionId,
    previewWidth,
    previewHeight,
    geometryRevision,
  });
}

/**
 * Gives the session what is known of the people in the photo. The few numbers of the faces go with every render that
 * needs them, skin and pose only when the session may lack them.
 */
export async function syncPortraitCachesToMain() {
  const { previewSessionId } = counters;
  if (!state.photo || !previewSessionId) return;
  const current = sameNavigation();
  // Those that the session may know from before are not the ones that such an edit names.
  if (state.faceGeoms?.length || state.awaitedFaces) {
    const binding = currentGeometryBinding();
    await api.editor.setFaceGeoms(serializeFaceGeoms(state.faceGeoms ?? []), binding ?? undefined);
    if (!current()) return;
  }
  const epoch = portrait.mainEpoch;
  if (epoch === portrait.mainSyncedEpoch) return;
  const { skinAlpha, bodyPose } = portrait;
  if (skinAlpha) {
    await api.editor.setSkinAlpha(skinAlpha.data, skinAlpha.width, skinAlpha.height, previewSessionId);
    if (!current()) return;
  }
  if (bodyPose) {
    await api.editor.setBodyPose(bodyPose, previewSessionId);
    if (!current()) return;
  }
  portrait.mainSyncedEpoch = epoch;
}

/** The session looks for people, or for the sky, before a render needs them. Both end in any case. */
export const prefetchHairMatteBestEffort = () => prefetch('prefetchHairMatte');
export const prefetchSkyMatteBestEffort = () => prefetch('prefetchSkyMatte');

async function prefetch(channel: 'prefetchHairMatte' | 'prefetchSkyMatte') {
  if (!counters.previewSessionId) return;
  await api.editor[channel](counters.previewSessionId).catch((error) => {
    console.error(`[editor] ${channel} failed:`, error);
  });
}
