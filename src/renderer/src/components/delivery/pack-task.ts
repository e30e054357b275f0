import { onScopeDispose, ref, shallowRef, toValue, watch, type MaybeRefOrGetter } from 'vue';
import type { AlbumPackTask } from '#shared/cloud-link-types';
import { showToast } from '../../lib/toast';
import { useCloudLinkStore } from '../../stores/cloud-link';

const POLL_MS = 3000;
const MINUTE_MS = 60_000;
/** After such a time, nobody waits for the pack any more. */
const STUCK_MS = 180 * MINUTE_MS;
const STUCK_WITHOUT_PHOTOS_MS = 40 * MINUTE_MS;

const STATUS_LABELS: Record<AlbumPackTask['status'], string> = {
  pending: '排队中…',
  running: '打包中…',
  success: '打包成功',
  partial: '部分成功（有照片失败）',
  failed: '打包失败',
};

export const packStatusLabel = (task: AlbumPackTask | null) =>
  task ? (STATUS_LABELS[task.status] ?? task.status) : '尚未打包';

export const isPackRunning = (task: AlbumPackTask | null) =>
  task?.status === 'pending' || task?.status === 'running';

/** A running pack that may be replaced by a new one. */
export function isPackStuck(task: AlbumPackTask | null, now = Date.now()): boolean {
  if (!task || !isPackRunning(task)) return false;
  // Not a number for a text that is no time.
  const age = now - Date.parse(task.createdAt);
  return age > STUCK_MS || (task.total <= 0 && age > STUCK_WITHOUT_PHOTOS_MS);
}

export const packPercent = (task: AlbumPackTask | null) =>
  task && task.total > 0 ? Math.min(Math.round(((task.done + task.failed) / task.total) * 100), 100) : 0;

/** The latest pack of the album, followed while it is being made. */
export function usePackTask(album: MaybeRefOrGetter<number | undefined>) {
  const cloudLink = useCloudLinkStore();
  const task = shallowRef<AlbumPackTask | null>(null);
  const isLoading = ref(false);
  const isCreating = ref(false);
  const message = ref('');
  let timer: ReturnType<typeof setTimeout> | undefined;
  /** An answer counts only while it is the last one that was asked for: another album may be open by then. */
  let lastAsked = 0;

  function follow() {
    clearTimeout(timer);
    timer = isPackRunning(task.value) ? setTimeout(() => void refresh(), POLL_MS) : undefined;
  }

  async function refresh() {
    const albumId = toValue(album);
    // What creates a pack answers with the pack.
    if (!albumId || isCreating.value) return;
    const asked = ++lastAsked;
    isLoading.value = true;
    const answer = await cloudLink.getPackTask(albumId);
    if (asked !== lastAsked) return;
    isLoading.value = false;
    if (answer.ok) task.value = answer.task;
    message.value = answer.ok ? '' : answer.message;
    follow();
  }

  async function start() {
    const albumId = toValue(album);
    if (!albumId || isCreating.value) return;
    const asked = ++lastAsked;
    clearTimeout(timer);
    isLoading.value = false;
    isCreating.value = true;
    message.value = '';
    const answer = await cloudLink.createPackTask(albumId);
    // Also for whoever has left the page by now.
    showToast(answer.message);
    if (asked !== lastAsked) return;
    isCreating.value = false;
    if (answer.ok) task.value = answer.task;
    else message.value = answer.message;
    follow();
  }

  function forget() {
    lastAsked++;
    clearTimeout(timer);
    task.value = null;
    message.value = '';
    isLoading.value = isCreating.value = false;
  }
  watch(
    () => toValue(album),
    () => {
      forget();
      void refresh();
    },
    { immediate: true },
  );
  onScopeDispose(forget);

  return { task, isLoading, isCreating, message, refresh, start };
}
