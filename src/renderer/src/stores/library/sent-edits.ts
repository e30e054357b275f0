import { triggerRef } from 'vue';
import type { PhotoEditSnapshot } from '#shared/photo-edit-types';
import { persistSentPhotos, type LibraryState } from './state';

type Edit = PhotoEditSnapshot | undefined;

/** A crop counts once it is confirmed, and has no step of its own. */
const frameOf = ({ geometry, cropCommitted }: PhotoEditSnapshot) =>
  JSON.stringify(cropCommitted ? geometry : { ...geometry, crop: null });

/** What the application finds out by itself adds no step to an edit. */
const isSameEdit = (a: Edit, b: Edit) =>
  a && b && a.undoHistory?.at(-1) === b.undoHistory?.at(-1) && frameOf(a) === frameOf(b);

/** Whether an album has been sent all of a photo's edit; also when the file goes up much later. */
export function sentEditActions(state: LibraryState) {
  const { editedSinceSent } = state;
  let changes = 0;
  /** By photo edited in this run, the number of its last change. */
  const lastChanges = new Map<string, number>();
  /** Of photos edited since they were sent: who takes that back has nothing more to send. */
  const sentEdits = new Map<string, Edit>();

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

    followEdit(photoId: string, before: Edit, after: Edit) {
      if (isSameEdit(before, after)) return;
      lastChanges.set(photoId, ++changes);
      const wasEdited = editedSinceSent.value[photoId];
      if (wasEdited === undefined) return;
      if (!wasEdited) sentEdits.set(photoId, before);
      const isEdited = !isSameEdit(sentEdits.get(photoId), after);
      if (isEdited === wasEdited) return;
      editedSinceSent.value[photoId] = isEdited;
      triggerRef(editedSinceSent);
      persistSentPhotos(state, [photoId]);
    },
  };
}
