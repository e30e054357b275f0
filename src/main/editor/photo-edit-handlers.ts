import type { RequestHandlers } from '#shared/bridge/channels';
import { validatePersistedPhotoEdit, validatePhotoId, type Validation } from '#shared/ipc-validators';
import { deletePhotoEdit, readPhotoEdit, writePhotoEdit } from './photo-edit-cache';

export function photoEditHandlers(folder: string) {
  return {
    'editor:readPhotoEdit': async (photoId) => readPhotoEdit(folder, accepted(validatePhotoId(photoId))),
    'editor:writePhotoEdit': async (photoId, edit) =>
      writePhotoEdit(folder, accepted(validatePhotoId(photoId)), accepted(validatePersistedPhotoEdit(edit))),
    'editor:deletePhotoEdit': async (photoId) => deletePhotoEdit(folder, accepted(validatePhotoId(photoId))),
  } satisfies Partial<RequestHandlers>;
}

function accepted<Payload>(validation: Validation<Payload>): Payload {
  if (!validation.ok) throw new Error(validation.reason);
  return validation.value;
}
