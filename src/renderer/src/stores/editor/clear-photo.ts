import type { LibraryPhoto } from '#shared/library-types';
import { dropRecentPreviewFramesForPhoto } from '#shared/recent-preview-frame';
import { failureText } from '../../lib/failure-text';
import { useLibraryStore } from '../library';
import { counters, sameNavigation } from './counters';
import { loadDefaultParams } from './default-params';
import { flushCurrentPhotoEdits } from './edit-cache';
import { isEditedIn } from './edited-categories';
import { editedPhoto } from './live-edit';
import { openPhoto } from './open';
import { forgetPhotoEdit, hasUnreadableEdit, loadPhotoEdit } from './photo-edit-cache';
import { state } from './state';
import { scheduleClearSyncStatus } from './status-line';

/** Takes it out of its project; its edit is gone already. The canvas opens the neighbour, if there is one. */
export function removePhotoFromProject(photoId: string) {
  const wasOpen = state.photo?.id === photoId;
  // Without its photo, nothing saves the edit that is still on the screen.
  if (wasOpen) state.photo = null;
  const next = useLibraryStore().removePhotoFromProject(photoId);
  if (wasOpen && next === null) {
    state.previewImageData = null;
    state.status = 'idle';
  }
  state.syncStatusMessage = '已从项目移除（电脑原文件未删）';
  scheduleClearSyncStatus();
}

/** Whether something of the user's work would be lost with the photo's edit. */
export async function hasEditToLose({ id, path }: LibraryPhoto): Promise<boolean> {
  flushCurrentPhotoEdits();
  const [edit] = await Promise.all([loadPhotoEdit(id, path), loadDefaultParams()]);
  return hasUnreadableEdit(id) || (edit !== null && isEditedIn(edit));
}

export interface ClearPhotoCacheOptions {
  /** Says nothing about it. */
  silent?: boolean;
  /** Leaves the open photo as it is on the screen. */
  skipLiveReset?: boolean;
}

/** Removes the photo's saved edit and its thumbnails; never the photo itself. */
export async function clearPhotoSoftwareCache(
  photoId: string,
  { silent = false, skipLiveReset = false }: ClearPhotoCacheOptions = {},
) {
  if (!photoId) return;
  const library = useLibraryStore();
  const photo = state.photo?.id === photoId ? state.photo : library.photos.find(({ id }) => id === photoId);
  const isEdited = editedPhoto()?.id === photoId;
  const current = sameNavigation();
  const goOnEditing = () => {
    if (isEdited && current()) counters.editPhotoId = photoId;
  };
  flushCurrentPhotoEdits();
  // Meanwhile nothing may save what is on the screen.
  if (isEdited) counters.editPhotoId = null;
  try {
    await forgetPhotoEdit(photoId, async () => {
      const wipe = api.editor.clearPhotoSoftwareCache ?? api.editor.deletePhotoEdit;
      if (!wipe) throw new Error('当前版本不支持清除缓存，请完全退出后重新打开应用');
      await wipe(photoId, photo?.path);
    });
  } catch (failure) {
    console.error('[editor] clearPhotoSoftwareCache failed:', failure);
    goOnEditing();
    if (!silent) state.syncStatusMessage = `清除缓存失败：${failureText(failure, '未知错误')}`;
    return;
  }
  dropRecentPreviewFramesForPhoto(photoId);
  library.bustThumbnail(photoId);
  // The main process would go on with the faces that it was told of.
  if (isEdited && !skipLiveReset && current()) await api.editor.setFaceGeoms([]).catch(() => {});
  if (skipLiveReset) goOnEditing();
  else if (state.photo?.id === photoId) {
    await openPhoto(state.photo, state.previewLongEdge, { force: true, skipRemember: true });
  }
  if (!silent && !skipLiveReset) {
    state.syncStatusMessage = '已重置修图效果（仍在底栏；要拿掉请用「从项目中移除」）';
    scheduleClearSyncStatus(4000);
  }
}
