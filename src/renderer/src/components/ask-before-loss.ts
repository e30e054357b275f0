import { useEditorStore } from '../stores/editor';
import { hasRefusedEdits } from '../stores/editor/photo-edit-cache';
import { askConfirm } from '../ui';

let asking = false;
let leaving = false;

/** Whether the application may end: edits that the disk did not take would be lost with it. */
export async function mayEnd(): Promise<boolean> {
  if (!hasRefusedEdits()) return true;
  asking = true;
  try {
    const unsaved = await useEditorStore().persistAllPendingPhotoEditsNow();
    if (unsaved.length === 0) return true;
    return await askConfirm({
      title: `${unsaved.length} 张照片的修图还没有保存`,
      text: '修图记录无法写入磁盘，可能是空间不足。现在退出会丢失这些修图；腾出空间后会自动保存。',
      action: '仍要退出',
      danger: true,
    });
  } finally {
    asking = false;
  }
}

/** Who wants to close the window once more while the question stands means it. */
export async function askBeforeLoss(closeWish: Event) {
  if (asking || leaving || !hasRefusedEdits()) return;
  closeWish.preventDefault();
  leaving = await mayEnd();
  if (leaving) window.close();
}
