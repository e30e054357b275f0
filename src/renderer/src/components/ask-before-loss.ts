import { until } from '@vueuse/core';
import { storeWaiting } from '../lib/stored-value';
import { useBatchExportStore } from '../stores/batch-export';
import { useEditorStore } from '../stores/editor';
import { photoIndexWritten } from '../stores/workspace/photo-index';
import { askConfirm } from '../ui';

/** As long as the main process goes on with an export after the window is gone. */
const LAST_FILES_MS = 5000;

let asking = false;
let leaving = false;

/** Whether the application may end: what the disk does not take would be lost, a batch export broken off. */
export async function mayEnd(): Promise<boolean> {
  asking = true;
  try {
    const mayGo = (await mayLoseChanges()) && (await mayBreakOffExport());
    if (mayGo) await lastFilesWritten();
    return mayGo;
  } finally {
    asking = false;
  }
}

async function mayLoseChanges(): Promise<boolean> {
  const unsaved = await useEditorStore().persistAllPendingPhotoEditsNow();
  if (unsaved.length === 0 && (await isRestStored())) return true;
  return askConfirm({
    title: unsaved.length > 0 ? `${unsaved.length} 张照片的修图还没有保存` : '刚才的更改还没有保存',
    text: '磁盘空间不足或不可写。现在退出会丢失这些更改；腾出空间后会自动保存。',
    action: '仍要退出',
    danger: true,
  });
}

/** Projects, marks and settings. */
async function isRestStored(): Promise<boolean> {
  storeWaiting();
  const stored = await Promise.all([photoIndexWritten(), api.app.isStored()]);
  return !stored.includes(false);
}

async function mayBreakOffExport(): Promise<boolean> {
  const exports = useBatchExportStore();
  const { batch } = exports;
  if (batch?.status !== 'running') return true;
  const breaksOff = await askConfirm({
    title: '批量导出还没有完成',
    text: `还有 ${batch.total - batch.completed} 张照片没有导出。现在退出会中断导出，已导出的文件会保留。`,
    action: '仍要退出',
  });
  if (breaksOff) void exports.cancel();
  return breaksOff;
}

/** In the folder of the shoot, files of which no page has heard would be taken for new photos. */
async function lastFilesWritten() {
  const exports = useBatchExportStore();
  await until(() => exports.isRunning).toBe(false, { timeout: LAST_FILES_MS });
}

/** Who wants to close the window once more while this is at work means it. */
export async function askBeforeLoss(closeWish: Event) {
  if (asking || leaving) return;
  closeWish.preventDefault();
  leaving = await mayEnd();
  if (leaving) window.close();
}
