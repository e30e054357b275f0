import { clamp } from '#shared/clamp';
import { useWorkspaceStore } from '../workspace';
import type { PhotoSortKey } from './sort';
import type { LibraryState } from './state';

export function selectionActions(state: LibraryState) {
  const canBeChosen = (photoId: string) => {
    const photo = state.photosById.value.get(photoId);
    return photo !== undefined && !photo.missing;
  };

  function setBatchSelectedIds(ids: readonly string[]) {
    state.batchSelectedIds.value = [...new Set(ids)].filter(canBeChosen);
  }

  function toggleBatchSelected(photoId: string) {
    const ids = state.batchSelectedIds.value;
    if (ids.includes(photoId)) state.batchSelectedIds.value = ids.filter((id) => id !== photoId);
    else if (canBeChosen(photoId)) state.batchSelectedIds.value = [...ids, photoId];
  }

  return {
    selectPhoto(photoId: string | null) {
      state.selectedPhotoId.value = photoId;
    },
    setSortKey(key: PhotoSortKey) {
      state.sortKey.value = key;
    },
    toggleBatchSelected,
    setBatchSelectedIds,
    selectAllForBatch() {
      setBatchSelectedIds(state.photos.value.map(({ id }) => id));
    },
    clearBatchSelection() {
      state.batchSelectedIds.value = [];
    },
    /** Adds what lies between the two among the photos shown, which are given in their order. */
    selectBatchRange(visibleIds: readonly string[], anchorId: string, clickedId: string) {
      const ends = [visibleIds.indexOf(anchorId), visibleIds.indexOf(clickedId)];
      if (ends.includes(-1)) return toggleBatchSelected(clickedId);
      const range = visibleIds.slice(Math.min(...ends), Math.max(...ends) + 1);
      setBatchSelectedIds([...state.batchSelectedIds.value, ...range]);
    },

    /** To the slot before the photo that now stands at that position of `sortedPhotos`. */
    reorderPhoto(photoId: string, slot: number) {
      const photos = [...state.sortedPhotos.value];
      const from = photos.findIndex(({ id }) => id === photoId);
      if (from < 0) return;
      const to = clamp(Math.floor(slot), 0, photos.length);
      const [photo] = photos.splice(from, 1);
      photos.splice(from < to ? to - 1 : to, 0, photo);
      state.photos.value = photos;
      state.sortKey.value = 'manual';
      void useWorkspaceStore().syncActiveProjectLibrary();
    },

    /** The file, its marks and its edits stay. Answers the photo selected in its place, if it was selected. */
    removePhotoFromProject(photoId: string): string | null {
      const photo = state.photosById.value.get(photoId);
      if (!photo) return null;
      const place = state.sortedPhotos.value.indexOf(photo);
      state.photos.value = state.photos.value.filter((other) => other !== photo);
      state.batchSelectedIds.value = state.batchSelectedIds.value.filter((id) => id !== photoId);

      let next: string | null = null;
      if (state.selectedPhotoId.value === photoId) {
        const shown = state.sortedPhotos.value;
        next = (shown[place] ?? shown.at(-1))?.id ?? null;
        state.selectedPhotoId.value = next;
      }
      const workspace = useWorkspaceStore();
      workspace.rememberRemovedPath(photo.path);
      void workspace.syncActiveProjectLibrary();
      return next;
    },
  };
}
