import type { LibraryPhoto } from '#shared/library-types';
import { useEditorStore } from '../../stores/editor';
import { useLibraryStore } from '../../stores/library';
import { askConfirm, type MenuItem } from '../../ui';

/** What a right click on a photo of the strip offers. */
export function usePhotoMenu() {
  const editor = useEditorStore();
  const library = useLibraryStore();

  async function removeFromProject(photo: LibraryPhoto) {
    const { id, name } = photo;
    const agreed =
      !(await editor.hasEditToLose(photo)) ||
      (await askConfirm({
        title: `移除「${name}」并删除它的修图？`,
        text: '这张照片已有修图效果，移除后无法恢复。电脑里的原文件不会删除。',
        action: '移除',
        danger: true,
      }));
    if (!agreed) return;
    await editor
      .clearPhotoSoftwareCache(id, { skipLiveReset: true, silent: true })
      .catch((failure) => console.error('[film strip] clearing a removed photo failed:', failure));
    // Without its photo, nothing saves the edit that is still on the screen. The canvas opens the neighbour.
    const wasOpen = editor.photo?.id === id;
    if (wasOpen) editor.photo = null;
    if (library.removePhotoFromProject(id) === null && wasOpen) {
      editor.previewImageData = null;
      editor.status = 'idle';
    }
    editor.syncStatusMessage = '已从项目移除（电脑原文件未删）';
    editor.scheduleClearSyncStatus(3500);
  }

  return (photo: LibraryPhoto): MenuItem[] => [
    {
      label: '从项目中移除',
      hint: '底栏立刻拿掉；不删电脑原文件',
      run: () => void removeFromProject(photo),
    },
    {
      label: '重置修图效果（清缓存）',
      hint: '参数/AI/美型回零并重载预览；仍留在列表',
      run: () => void editor.clearPhotoSoftwareCache(photo.id),
    },
  ];
}
