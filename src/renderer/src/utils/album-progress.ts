import { computed, type ComputedRef } from 'vue';
import type { AlbumProgress } from '#shared/cloud-link-types';
import { useCloudLinkStore } from '../stores/cloud-link';
import { useWorkspaceStore } from '../stores/workspace';

/** The open project's figures, as the screens of a cloud album show them. */
export function useAlbumProgress(): ComputedRef<AlbumProgress> {
  const workspace = useWorkspaceStore();
  const cloudLink = useCloudLinkStore();

  return computed(() => {
    const project = workspace.activeProject;
    const isCloud = project?.kind === 'cloud';
    return {
      cloudPending: 0,
      localPending: 0,
      retouchedPending: 0,
      uploaded: 0,
      retouchedPendingIds: [],
      oldestPendingCtime: null,
      backlogSeconds: null,
      isManual: isCloud && project.enableManualRetouch !== false,
      boundHere: isCloud && cloudLink.binding?.albumId === project.cloudAlbumId,
    };
  });
}
