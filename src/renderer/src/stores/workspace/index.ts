import { defineStore } from 'pinia';
import { watch } from 'vue';
import { useAuthStore } from '../auth';
import { cloudAlbumActions } from './cloud-albums';
import { importActions } from './importing';
import { lifecycleActions } from './lifecycle';
import { openingActions } from './opening';
import { createWorkspaceState } from './state';

export { snapshotPhotos } from '../library/merge';
export * from './cloud-records';
export { persistProjectPhotoIndex } from './photo-index';
export * from './records';
export type { ProjectSubPage } from './state';
export { warmThumbnailUrls } from './warm-thumbnails';

/** All projects of this machine, and which screen shows. */
export const useWorkspaceStore = defineStore('workspace', () => {
  const state = createWorkspaceState();
  const lifecycle = lifecycleActions(state);
  const opening = openingActions(state, lifecycle);
  const cloudAlbums = cloudAlbumActions(state, lifecycle, opening);

  // While the login page shows, the open album waits for its account; another one must not find it.
  const auth = useAuthStore();
  watch(
    () => (auth.isLoggedIn ? (auth.user?.id ?? null) : undefined),
    (userId) => userId !== undefined && cloudAlbums.setActiveCloudUser(userId),
    { immediate: true },
  );

  return {
    ...state,
    ...lifecycle,
    ...opening,
    ...importActions(state, lifecycle, opening),
    ...cloudAlbums,
  };
});
