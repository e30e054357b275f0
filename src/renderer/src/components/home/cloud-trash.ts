/*
 * Lists the deleted cloud albums and lets them be restored or purged for good. Both ways out share
 * one routine, which marks the album as leaving, calls the service, tells the outcome and reloads
 * the list on success. Only a restore then syncs the albums, because that one puts an album back
 * into use.
 */
import { reactive, ref, shallowRef } from 'vue';
import type { DeletedCloudAlbum } from '#shared/cloud-link-types';
import { useAuthStore, type LoadStatus } from '../../stores/auth';
import { useCloudLinkStore } from '../../stores/cloud-link';
import { askConfirm } from '../../ui';

/** The album service's own trash. */
export function useCloudTrash(tell: (text: string) => void, syncAlbums: () => Promise<void>) {
  const auth = useAuthStore();
  const cloudLink = useCloudLinkStore();
  const deletedCloudAlbums = shallowRef<readonly DeletedCloudAlbum[]>([]);
  const deletedCloudStatus = ref<LoadStatus>('idle');
  const deletedCloudMessage = ref<string | null>(null);
  /** The albums that are leaving the trash: a second press would be told that they aren't there. */
  const leavingIds = reactive(new Set<number>());

  async function loadDeletedCloudAlbums() {
    deletedCloudMessage.value = null;
    // Signed out, the list is emptied without a request and the status goes back to idle, not to
    // an error.
    if (!auth.isLoggedIn) {
      deletedCloudAlbums.value = [];
      deletedCloudStatus.value = 'idle';
      return;
    }
    deletedCloudStatus.value = 'loading';
    const answer = await cloudLink.listDeletedAlbums();
    // The items are taken from a failed answer too; the status tells the two cases apart.
    deletedCloudAlbums.value = answer.items;
    deletedCloudStatus.value = answer.ok ? 'ready' : 'error';
    if (!answer.ok) deletedCloudMessage.value = answer.message;
  }

  /** True when it has left. */
  async function takeOut(albumId: number, leave: typeof cloudLink.restoreDeletedAlbum, done: string) {
    leavingIds.add(albumId);
    try {
      const { ok, message: refusal } = await leave(albumId);
      tell(ok ? done : refusal);
      // The reload is awaited while the id is still marked, so the album stays marked until the
      // new list is in.
      if (ok) await loadDeletedCloudAlbums();
      return ok;
    } finally {
      // Runs after a refusal or an error as well, so the album can be tried again.
      leavingIds.delete(albumId);
    }
  }

  async function handleRestoreCloudAlbum({ albumId, albumName }: DeletedCloudAlbum) {
    if (await takeOut(albumId, cloudLink.restoreDeletedAlbum, `已还原「${albumName}」`)) await syncAlbums();
  }

  async function handlePurgeCloudAlbum({ albumId, albumName }: DeletedCloudAlbum) {
    // Purging asks first, since it can't be undone; restoring doesn't.
    const isMeant = await askConfirm({
      title: `彻底删除「${albumName}」？`,
      text: '将删除网盘目录且不可恢复。',
      action: '彻底删除',
      danger: true,
    });
    if (isMeant) await takeOut(albumId, cloudLink.purgeDeletedAlbum, `已彻底删除「${albumName}」`);
  }

  return {
    deletedCloudAlbums,
    deletedCloudStatus,
    deletedCloudMessage,
    leavingIds,
    loadDeletedCloudAlbums,
    handleRestoreCloudAlbum,
    handlePurgeCloudAlbum,
  };
}
