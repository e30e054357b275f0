import { triggerRef } from 'vue';
import type { PhotoEditSnapshot } from '#shared/photo-edit-types';
import { isSameEdit, type MaybeEdit } from '../editor/same-edit';
import { persistSentPhotos, type LibraryState } from './state';

/** A paste reaches thousands of photos, whose steps and faces would weigh too much. */
const withoutHistory = (edit: PhotoEditSnapshot): PhotoEditSnapshot => ({
  ...edit,
  undoHistory: edit.undoHistory?.slice(-1),
  faceGeoms: null,
  bodyPose: null,
});

/** Whether an album has been sent all of a photo's edit; also when the file goes up much later. */
export function sentEditActions(state: LibraryState) {
  const { editedSinceSent } = state;
  let changes = 0;
  /** By photo edited in this run, the number of its last change. */
  const lastChanges = new Map<string, number>();
  /** Of photos edited since they were sent: who takes that back has nothing more to send. */
  const sentEdits = new Map<string, MaybeEdit>();
  const unstored = new Set<string>();

  /** A paste changes thousands of photos, and the whole record may be written each time. */
  function storeSoon(photoId: string) {
    if (unstored.size === 0) {
      queueMicrotask(() => {
        persistSentPhotos(state, [...unstored]);
        unstored.clear();
      });
    }
    unstored.add(photoId);
  }

  return {
    isEditedSinceSent: (photoId: string) => editedSinceSent.value[photoId] ?? false,
    editChanges: () => changes,

    /** `changesBefore`: how many there were when the export began. */
    markSent(photoIds: readonly string[], changesBefore: number) {
      for (const id of photoIds) {
        sentEdits.delete(id);
        editedSinceSent.value[id] = (lastChanges.get(id) ?? 0) > changesBefore;
      }
      triggerRef(editedSinceSent);
      persistSentPhotos(state, photoIds);
    },

    followEdit(photoId: string, before: MaybeEdit, after: MaybeEdit) {
      if (isSameEdit(before, after)) return;
      lastChanges.set(photoId, ++changes);
      const wasEdited = editedSinceSent.value[photoId];
      if (wasEdited === undefined) return;
      if (!wasEdited) sentEdits.set(photoId, before && withoutHistory(before));
      const isEdited = !sentEdits.has(photoId) || !isSameEdit(sentEdits.get(photoId), after);
      if (isEdited === wasEdited) return;
      editedSinceSent.value[photoId] = isEdited;
      triggerRef(editedSinceSent);
      storeSoon(photoId);
    },
  };
}
