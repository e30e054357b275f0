import { planCullingMarks } from '#shared/culling-marks';
import type { CullingDecision } from '#shared/culling-types';
import {
  DEFAULT_PHOTO_MARKS,
  type PhotoColorLabel,
  type PhotoFlag,
  type PhotoMarks,
} from '#shared/library-types';
import { persistExportedIds, persistMarks, type LibraryState, type MarksById } from './state';

export function markActions(state: LibraryState) {
  const markFor = (photoId: string): PhotoMarks => state.marks.value[photoId] ?? DEFAULT_PHOTO_MARKS;

  function replaceMarks(marks: MarksById) {
    state.marks.value = marks;
    persistMarks(state);
  }

  function change(photoId: string, changed: Partial<PhotoMarks>) {
    replaceMarks({ ...state.marks.value, [photoId]: { ...markFor(photoId), ...changed } });
  }

  return {
    markFor,
    setRating(photoId: string, rating: number) {
      change(photoId, { rating: Math.min(5, Math.max(0, Math.round(rating))) });
    },
    /** The flag that a photo already has is taken off. */
    setFlag(photoId: string, flag: PhotoFlag) {
      change(photoId, { flag: markFor(photoId).flag === flag ? 'none' : flag });
    },
    /** The label that a photo already has is taken off. */
    setColorLabel(photoId: string, colorLabel: PhotoColorLabel) {
      change(photoId, { colorLabel: markFor(photoId).colorLabel === colorLabel ? 'none' : colorLabel });
    },
    /** Many photos in one write. */
    setMarks(photoIds: readonly string[], changed: Partial<PhotoMarks>) {
      const marks = { ...state.marks.value };
      for (const id of photoIds) marks[id] = { ...markFor(id), ...changed };
      replaceMarks(marks);
    },

    /** Answers how many photos changed. */
    applyCullingMarks(decisions: readonly CullingDecision[], options: { keepManualMarks: boolean }): number {
      const before = state.marks.value;
      const plans = planCullingMarks(decisions, before, options);
      state.cullingMarksBackup.value =
        plans.length > 0
          ? Object.fromEntries(plans.map(({ photoId }) => [photoId, before[photoId] ?? null]))
          : null;
      if (plans.length === 0) return 0;
      const marks = { ...before };
      for (const { photoId, rating, flag, colorLabel } of plans)
        marks[photoId] = { rating, flag, colorLabel };
      replaceMarks(marks);
      return plans.length;
    },
    /** Marks set by hand on other photos since then stay. */
    undoCullingMarks(): boolean {
      const backup = state.cullingMarksBackup.value;
      if (!backup) return false;
      const marks = { ...state.marks.value };
      for (const [id, before] of Object.entries(backup)) {
        if (before) marks[id] = before;
        else delete marks[id];
      }
      state.cullingMarksBackup.value = null;
      replaceMarks(marks);
      return true;
    },

    markExported(photoId: string) {
      if (state.exportedIds.value.includes(photoId)) return;
      state.exportedIds.value = [...state.exportedIds.value, photoId];
      persistExportedIds(state);
    },
  };
}
