import { computed, ref, shallowRef } from 'vue';
import { DEFAULT_PHOTO_MARKS, type LibraryPhoto, type PhotoMarks } from '#shared/library-types';
import { loadStored, store } from '../../lib/stored-value';
import { comparePhotosBySort, type PhotoSortKey } from './sort';

export const MARKS_STORAGE_KEY = 'pellux-studio.photo-marks.v1';
export const EXPORTED_STORAGE_KEY = 'pellux-studio.exported-ids.v1';

export type MarksById = Record<string, PhotoMarks>;
export type LibraryState = ReturnType<typeof createLibraryState>;

/** Lists and maps hold tens of thousands of photos: they are replaced whole and never watched inside. */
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
  const sortKey = ref<PhotoSortKey>('name');
  /** What the last culling write has changed, as it was before; null entries had no marks. */
  const cullingMarksBackup = shallowRef<Record<string, PhotoMarks | null> | null>(null);
  const thumbBustById = shallowRef<Record<string, number>>({});
  /** By photo id, the version of the file that could not be decoded. */
  const unreadableVersions = shallowRef<ReadonlyMap<string, string>>(new Map());

  const photosById = computed(() => new Map(photos.value.map((photo) => [photo.id, photo])));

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
    sortedPhotos: computed(() => sortPhotos(photos.value, sortKey.value, () => marks.value)),
  };
}

function sortPhotos(photos: readonly LibraryPhoto[], key: PhotoSortKey, marks: () => MarksById) {
  if (key === 'manual') return [...photos];
  // Read only by the orders that need them: a star does not sort the names again.
  const marksOf = ({ id }: LibraryPhoto) => marks()[id] ?? DEFAULT_PHOTO_MARKS;
  return [...photos].sort((a, b) => comparePhotosBySort(a, b, key, marksOf));
}

function loadMarks(): MarksById {
  const isRecord = (value: unknown) => typeof value === 'object' && value !== null && !Array.isArray(value);
  const what = '[library] failed to load persisted marks';
  return (loadStored(MARKS_STORAGE_KEY, what, isRecord) ?? {}) as MarksById;
}

function loadExportedIds(): string[] {
  const what = '[library] failed to load exported ids';
  return (loadStored(EXPORTED_STORAGE_KEY, what, Array.isArray) ?? []) as string[];
}

export function persistMarks({ marks }: LibraryState) {
  store(MARKS_STORAGE_KEY, '[library] failed to persist marks', () => marks.value);
}

export function persistExportedIds({ exportedIds }: LibraryState) {
  store(EXPORTED_STORAGE_KEY, '[library] failed to persist exported ids', () => exportedIds.value);
}
