import {
  makeIdentityGeometryBinding,
  type PortraitGeometryBinding,
} from '#shared/portrait-geometry-protocol';
import { useWorkspaceStore } from '../workspace';
import { counters } from './counters';
import { editedPhoto } from './live-edit';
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

/** Gives the session what is known of the people in the photo. */
export async function syncPortraitCachesToMain() {}

/** The session looks for people, or for the sky, before a render needs them. Both end in any case. */
export const prefetchHairMatteBestEffort = () => prefetch('prefetchHairMatte');
export const prefetchSkyMatteBestEffort = () => prefetch('prefetchSkyMatte');

async function prefetch(channel: 'prefetchHairMatte' | 'prefetchSkyMatte') {
  if (!counters.previewSessionId) return;
  await api.editor[channel](counters.previewSessionId).catch((error) => {
    console.error(`[editor] ${channel} failed:`, error);
  });
}
