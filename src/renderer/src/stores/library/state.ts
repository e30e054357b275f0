import { computed, ref, shallowRef } from 'vue';
import type { LibraryPhoto, PhotoMarks } from '#shared/library-types';
import { inNameOrder } from '#shared/photo-files';
import { loadStored, loadStoredRecord, store, storeRecord } from '../../lib/stored-value';
import { sortByMarks, type PhotoSortKey } from './sort';

export const MARKS_STORAGE_KEY = 'pellux-studio.photo-marks.v1';
export const EXPORTED_STORAGE_KEY = 'pellux-studio.exported-ids.v1';
const SENT_STORAGE_KEY = 'pellux-studio.edited-since-sent.v1';

export type MarksById = Record<string, PhotoMarks>;
export type LibraryState = ReturnType<typeof createLibraryState>;

/**
 * Lists and maps hold tens of thousands of photos: they are never watched inside, and replaced whole. Only the
 * marks change entry by entry: those of many shoots take longer to copy than a star may take.
 */
export function createLibraryState() {
  const folderPath = ref<string | null>(null);
  const photos = shallowRef<LibraryPhoto[]>([]);
  const selectedPhotoId = ref<string | null>(null);
  const status = ref<'idle' | 'scanning' | 'ready' | 'error'>('idle');
  const error = ref<string | null>(null);
  const scanElapsedMs = ref(0);
  const isFolderRefreshing = ref(false);
  const batchSelectedIds = shallowRef<string[]>([]);
  const marks = shallowRef(loadMarks());
  const exportedIds = shallowRef(loadExportedIds());
  /** By photo that was sent to an album. */
  const editedSinceSent = shallowRef(loadSentPhotos());
  const sortKey = ref<PhotoSortKey>('name');
  /** What the last culling write has changed, as it was before; null entries had no marks. */
  const cullingMarksBackup = shallowRef<Record<string, PhotoMarks | null> | null>(null);
  const thumbBustById = shallowRef<Record<string, number>>({});
  /** By photo id, the version of the file that could not be decoded. */
  const unreadableVersions = shallowRef<ReadonlyMap<string, string>>(new Map());

  const photosById = computed(() => new Map(photos.value.map((photo) => [photo.id, photo])));
  const photosByName = computed(() => inNameOrder(photos.value));

  return {
    folderPath,
    photos,
    selectedPhotoId,
    status,
    error,
    scanElapsedMs,
    isFolderRefreshing,
    batchSelectedIds,
    marks,
    exportedIds,
    editedSinceSent,
    sortKey,
    cullingMarksBackup,
    thumbBustById,
    unreadableVersions,
    photosById,

    selectedPhoto: computed(() => photosById.value.get(selectedPhotoId.value ?? '') ?? null),
    batchSelectedPhotos: computed(() => {
      const chosen = new Set(batchSelectedIds.value);
      return photos.value.filter(({ id, missing }) => chosen.has(id) && !missing);
    }),
    sortedPhotos: computed(() => {
      if (sortKey.value === 'manual') return [...photos.value];
      return sortByMarks(photosByName.value, sortKey.value, () => marks.value);
    }),
  };
}

const loadMarks = (): MarksById =>
  loadStoredRecord(MARKS_STORAGE_KEY, '[library] failed to load persisted marks');

function loadExportedIds(): string[] {
  const what = '[library] failed to load exported ids';
  return (loadStored(EXPORTED_STORAGE_KEY, what, Array.isArray) ?? []) as string[];
}

const loadSentPhotos = (): Record<string, boolean> =>
  loadStoredRecord(SENT_STORAGE_KEY, '[library] failed to load the sent photos');

export function persistMarks({ marks }: LibraryState, changedIds: readonly string[]) {
  storeRecord(MARKS_STORAGE_KEY, '[library] failed to persist marks', () => marks.value, changedIds);
}

export function persistExportedIds({ exportedIds }: LibraryState) {
  store(EXPORTED_STORAGE_KEY, '[library] failed to persist exported ids', () => exportedIds.value);
}

export function persistSentPhotos({ editedSinceSent }: LibraryState, changedIds: readonly string[]) {
  const what = '[library] failed to persist the sent photos';
  storeRecord(SENT_STORAGE_KEY, what, () => editedSinceSent.value, changedIds);
}
