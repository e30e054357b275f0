import { defineStore } from 'pinia';
import { watch } from 'vue';
import { useAuthStore } from '../auth';
import * as albums from './albums';
import * as claims from './claims';
import * as filePicks from './file-picks';
import * as link from './link';
import * as looks from './looks';
import * as media from './media';
import * as overlays from './overlays';
import * as photoMeta from './photo-meta';
import { forgetAlbums, getters, resetState, stateRefs } from './state';

/**
 * The page's one gateway to the album service and to the main process's link with an album. What the files
 * beside this one export are its actions, one concern each.
 */
export const useCloudLinkStore = defineStore('cloudLink', () => {
  resetState();
  const auth = useAuthStore();
  watch(() => auth.sessionNumber, forgetAlbums, { flush: 'sync' });
  return {
    ...stateRefs,
    ...getters,
    ...link,
    ...albums,
    ...looks,
    ...media,
    ...overlays,
    ...photoMeta,
    ...claims,
    ...filePicks,
  };
});
