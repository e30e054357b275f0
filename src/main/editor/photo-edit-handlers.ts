/*
 * Connects the page's requests about a photo's stored edit to the edit files, and clears what else
 * was made of the photo. Ids and edits go through accepted before they reach a file, so what fails
 * validation rejects the request. The exported partFromReplacedPhoto works apart from these
 * requests, on a photo that took another one's path.
 */
import type { RequestHandlers } from '#shared/bridge/channels';
import { validatePersistedPhotoEdit, validatePhotoId, type Validation } from '#shared/ipc-validators';
import { photoIdForPath } from '#shared/photo-id';
import type { ShellFolders } from '#shell/port';
import type { ReplacedPhoto } from '../library/replaced-photos';
import { deleteThumbnails } from '../library/thumbnails';
import { dropDecodedPreviewsForSourcePath } from './decoded-preview-cache';
import { dropMattesForSourcePath } from './matte-cache';
import { deleteDiskMattesForSourcePath } from './matte-disk-cache';
import {
  deletePhotoEdit,
  findPhotoEdit,
  keepFormerEdit,
  photoEditFolder,
  writePhotoEdit,
} from './photo-edit-cache';

export function photoEditHandlers(editFolder: string, thumbFolder: string) {
  return {
    'editor:readPhotoEdit': async (photoId, sourcePath) =>
      findPhotoEdit(editFolder, accepted(validatePhotoId(photoId)), sourcePath),
    'editor:writePhotoEdit': async (photoId, edit) =>
      writePhotoEdit(
        editFolder,
        accepted(validatePhotoId(photoId)),
        accepted(validatePersistedPhotoEdit(edit)),
      ),
    'editor:deletePhotoEdit': async (photoId) =>
      deletePhotoEdit(editFolder, accepted(validatePhotoId(photoId))),
    /** All that was made of the photo, never the photo itself. */
    async 'editor:clearPhotoSoftwareCache'(photoId, sourcePath) {
      // Validation comes first here: an id that is refused throws before anything has been
      // deleted.
      await deletePhotoEdit(editFolder, accepted(validatePhotoId(photoId)));
      await deleteThumbnails(thumbFolder, photoId);
      if (!sourcePath) return;
      // findPhotoEdit falls back to this id, so an edit left here would come back at the next
      // reading.
      await deletePhotoEdit(editFolder, photoIdForPath(sourcePath));
      dropDecodedPreviewsForSourcePath(sourcePath);
      dropMattesForSourcePath(sourcePath);
      await deleteDiskMattesForSourcePath(sourcePath);
    },
  } satisfies Partial<RequestHandlers>;
}

/** What is kept under the path belongs to the photo that lay there before. */
export const partFromReplacedPhoto =
  (folders: ShellFolders, thumbFolder: string) => async (photo: ReplacedPhoto) => {
    const { takenAt } = photo;
    // The time is part of the name under which the former edit is kept. Without it neither edit
    // nor thumbnails are touched.
    if (takenAt === null) return;
    await keepFormerEdit(photoEditFolder(folders), { ...photo, takenAt });
    // A photo that is back may have one of the other photo, made before the list followed.
    await deleteThumbnails(thumbFolder, photo.to);
  };

/**
 * Turns a validation result into its value or an exception, which the async handlers pass on as a
 * rejected promise.
 */
function accepted<Payload>(validation: Validation<Payload>): Payload {
  if (!validation.ok) throw new Error(validation.reason);
  return validation.value;
}
