import { defineStore } from 'pinia';
import { loadingActions } from './loading';
import { markActions } from './marks';
import { missingActions } from './missing';
import { selectionActions } from './selection';
import { sentEditActions } from './sent-edits';
import { createLibraryState } from './state';

export { mergePhotosByPath } from './merge';
export { comparePhotosBySort, photoMarksWeight, type PhotoSortKey } from './sort';

/** The open project's photos, and what the user does to them as a set. */
export const useLibraryStore = defineStore('library', () => {
  const state = createLibraryState();
  const marking = markActions(state);
  const loading = loadingActions(state, marking);
  return {
    ...state,
    ...marking,
    ...sentEditActions(state),
    ...selectionActions(state),
    ...loading,
    ...missingActions(state, loading.followLoad),
  };
});
