import { defineStore } from 'pinia';
import { computed, ref } from 'vue';
import { loadStoredFlag, storeFlag } from '../lib/stored-value';
import { useCloudLinkStore } from './cloud-link';
import { useLibraryStore } from './library';
import { useWorkspaceStore } from './workspace';

const FOCUS_PREF_KEY = 'pellux.workbench.focusMode';

export type CloudTaskPhase = 'idle' | 'ready' | 'editing' | 'uploading' | 'exhausted';

/** The queue of photos that are retouched for the album to which this machine is bound. */
export const useCloudTaskStore = defineStore('cloud-task', () => {
  const workspace = useWorkspaceStore();
  const cloudLink = useCloudLinkStore();
  const library = useLibraryStore();

  const focusMode = ref(loadStoredFlag(FOCUS_PREF_KEY));
  const phase = ref<CloudTaskPhase>('idle');
  const queueIds = ref<string[]>([]);
  const currentIndex = ref(0);
  const lastError = ref<string | null>(null);

  const isCloudTaskContext = computed(() => {
    const project = workspace.activeProject;
    return (
      project?.kind === 'cloud' &&
      Boolean(project.cloudAlbumId) &&
      cloudLink.binding?.albumId === project.cloudAlbumId
    );
  });
  const isCloudTaskMode = computed(() => isCloudTaskContext.value && !focusMode.value);
  const currentPhotoId = computed(() => queueIds.value[currentIndex.value] ?? null);
  const queueLength = computed(() => queueIds.value.length);

  function setFocusMode(on: boolean) {
    focusMode.value = on;
    storeFlag(FOCUS_PREF_KEY, on);
  }

  // As long as no album can be bound, nothing is claimed, exported or uploaded for one.

  /** Starts or goes on with the queue when the retouch page comes into task mode. */
  async function ensureActive(): Promise<void> {}

  /** One sync with the album, then the queue anew. */
  async function pullMorePending(): Promise<void> {
    setQueueFromPhotoIds([]);
    lastError.value = '暂无新的待修原图';
  }

  /** Exports the open photo, uploads it back and opens the next one. */
  async function exportUploadAndNext(): Promise<void> {
    lastError.value = '未绑定相册或修后图目录不可用';
  }

  /** The photo that the gallery wants retouched now. */
  function focusPhoto(photoId: string) {
    library.selectPhoto(photoId);
    phase.value = 'editing';
  }

  function setQueueFromPhotoIds(photoIds: string[]) {
    const present = new Set(library.photos.filter(({ missing }) => !missing).map(({ id }) => id));
    queueIds.value = photoIds.filter((id) => present.has(id));
    currentIndex.value = 0;
    lastError.value = null;
    if (currentPhotoId.value) focusPhoto(currentPhotoId.value);
    else phase.value = 'exhausted';
  }

  return {
    focusMode,
    phase,
    queueIds,
    currentIndex,
    lastError,
    isCloudTaskContext,
    isCloudTaskMode,
    currentPhotoId,
    queueLength,
    setFocusMode,
    ensureActive,
    pullMorePending,
    exportUploadAndNext,
    focusPhoto,
    setQueueFromPhotoIds,
  };
});
