import { onBeforeUnmount, onMounted, ref, shallowRef } from 'vue';
import { FORCE_SHOW_EVENT, isActionableUpdateStatus, type UpdateStatus } from '#shared/update-types';

/** The running version and what the updater does, for a place that lets the user ask for a check. */
export function useUpdateStatus() {
  /** Empty until it is known. */
  const version = ref('');
  const status = shallowRef<UpdateStatus>({ state: 'idle' });
  let unsubscribe = () => {};

  onMounted(async () => {
    unsubscribe = api.app.onUpdateStatus((next) => (status.value = next));
    [version.value, status.value] = await Promise.all([api.app.getVersion(), api.app.getUpdateStatus()]);
  });
  onBeforeUnmount(() => unsubscribe());

  /** What it finds is offered again, also when the user has put it off. */
  async function checkForUpdates() {
    await api.app.checkForUpdates();
    if (isActionableUpdateStatus(await api.app.getUpdateStatus())) {
      window.dispatchEvent(new Event(FORCE_SHOW_EVENT));
    }
  }

  return { version, status, checkForUpdates };
}
