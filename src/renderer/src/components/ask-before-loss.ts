import { useBatchExportStore } from '../stores/batch-export';
import { useEditorStore } from '../stores/editor';
import { hasRefusedEdits } from '../stores/editor/photo-edit-cache';
import { askConfirm } from '../ui';

let asking = false;
let leaving = false;

const runningBatch = () => {
  const { batch } = useBatchExportStore();
  return batch?.status === 'running' ? batch : null;
};

/** Whether the application may end: edits that the disk did not take would be lost, a batch export broken off. */
export async function mayEnd(): Promise<boolean> {
  asking = true;
  try {
    return (await mayLoseEdits()) && (await mayBreakOffExport());
  } finally {
    asking = false;
  }
}

async function mayLoseEdits(): Promise<boolean> {
  if (!hasRefusedEdits()) return true;
  const unsaved = await useEditorStore().persistAllPendingPhotoEditsNow();
  if (unsaved.length === 0) return true;
  return askConfirm({
    title: `${unsaved.length} 张照片的修图还没有保存`,
    text: '修图记录无法写入磁盘，可能是空间不足。现在退出会丢失这些修图；腾出空间后会自动保存。',
    action: '仍要退出',
    danger: true,
  });
}

async function mayBreakOffExport(): Promise<boolean> {
  const batch = runningBatch();
  if (!batch) return true;
  return askConfirm({
    title: '批量导出还没有完成',
    text: `还有 ${batch.total - batch.completed} 张照片没有导出。现在退出会中断导出，已导出的文件会保留。`,
    action: '仍要退出',
  });
}

/** Who wants to close the window once more while the question stands means it. */
export async function askBeforeLoss(closeWish: Event) {
  if (asking || leaving || !(hasRefusedEdits() || runningBatch())) return;
  closeWish.preventDefault();
  leaving = await mayEnd();
  if (leaving) window.close();
}
