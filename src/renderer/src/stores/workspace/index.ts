import { defineStore } from 'pinia';
import { cloudAlbumActions } from './cloud-albums';
import { importActions } from './importing';
import { lifecycleActions } from './lifecycle';
import { openingActions } from './opening';
import { createWorkspaceState } from './state';

export { cloudProjectId, isProjectVisibleForCloudUser, resolveCloudIsOwner } from './cloud-records';
export type { ImportState, ProjectSubPage } from './state';

/** All projects of this machine, and which screen shows. */
export const useWorkspaceStore = defineStore('workspace', () => {
  const state = createWorkspaceState();
  const lifecycle = lifecycleActions(state);
  const opening = openingActions(state, lifecycle);
  return {
    ...state,
    ...lifecycle,
    ...opening,
    ...importActions(state, lifecycle, opening),
    ...cloudAlbumActions(state, lifecycle, opening.openProject),
  };
});
