import { showToast } from '../../lib/toast';
import { useCloudLinkStore } from '../../stores/cloud-link';

/** Asks the bound album for new originals at once, and tells what came of it. */
export async function syncOriginals(): Promise<void> {
  const { ok, message } = await useCloudLinkStore().pollNow();
  showToast(message, ok ? {} : { tone: 'error', duration: 8000 });
}
