import { showToast } from '../../lib/toast';
import { useCloudLinkStore } from '../../stores/cloud-link';

/** Asks the bound album for new originals at once, and tells what came of it. */
export async function syncOriginals(): Promise<void> {
  const cloudLink = useCloudLinkStore();
  const { ok, message } = await cloudLink.pollNow();
  showToast(message, ok ? {} : { tone: 'error', duration: 8000 });
  // Others have marked photos and sent some back meanwhile.
  if (ok && cloudLink.binding)
    await cloudLink.loadPhotoMeta(cloudLink.binding.albumId, { changesOnly: true });
}
