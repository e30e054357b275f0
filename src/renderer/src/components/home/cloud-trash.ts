import { ref, shallowRef } from 'vue';
import type { DeletedCloudAlbum } from '#shared/cloud-link-types';
import { useAuthStore, type LoadStatus } from '../../stores/auth';
import { useCloudLinkStore } from '../../stores/cloud-link';
import { askConfirm } from '../../ui';

/** The album service's own trash. */
export function useCloudTrash(tell: (text: string) => void, syncAlbums: () => Promise<void>) {
  const auth = useAuthStore();
  const cloudLink = useCloudLinkStore();
  const albums = shallowRef<readonly DeletedCloudAlbum[]>([]);
  const status = ref<LoadStatus>('idle');
  const message = ref<string | null>(null);

  async function load() {
    message.value = null;
    if (!auth.isLoggedIn) {
      albums.value = [];
      status.value = 'idle';
      return;
    }
    status.value = 'loading';
    const answer = await cloudLink.listDeletedAlbums();
    albums.value = answer.items;
    status.value = answer.ok ? 'ready' : 'error';
    if (!answer.ok) message.value = answer.message;
  }

  async function restore({ albumId, albumName }: DeletedCloudAlbum) {
    const answer = await cloudLink.restoreDeletedAlbum(albumId);
    if (!answer.ok) return tell(answer.message);
    tell(`已还原「${albumName}」`);
    await load();
    await syncAlbums();
  }

  async function purge({ albumId, albumName }: DeletedCloudAlbum) {
    const isMeant = await askConfirm({
      title: `彻底删除「${albumName}」？`,
      text: '将删除网盘目录且不可恢复。',
      action: '彻底删除',
      danger: true,
    });
    if (!isMeant) return;
    const answer = await cloudLink.purgeDeletedAlbum(albumId);
    if (!answer.ok) return tell(answer.message);
    tell(`已彻底删除「${albumName}」`);
    await load();
  }

  return { albums, status, message, load, restore, purge };
}
