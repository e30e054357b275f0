import { useEditorStore } from '../stores/editor';
import { hasRefusedEdits } from '../stores/editor/photo-edit-cache';
import { askConfirm } from '../ui';

let asking = false;

/**
 * Edits that the disk did not take would be lost with the window. Who wants to close it once more while the
 * question stands means it.
 */
export async function askBeforeLoss(closeWish: Event) {
  if (asking || !hasRefusedEdits()) return;
  closeWish.preventDefault();
  asking = true;
  const unsaved = await useEditorStore().persistAllPendingPhotoEditsNow();
  const leaves =
    unsaved.length === 0 ||
    (await askConfirm({
      title: `${unsaved.length} 张照片的修图还没有保存`,
      text: '修图记录无法写入磁盘，可能是空间不足。现在退出会丢失这些修图；腾出空间后会自动保存。',
      action: '仍要退出',
      danger: true,
    }));
  if (leaves) window.close();
  else asking = false;
}
