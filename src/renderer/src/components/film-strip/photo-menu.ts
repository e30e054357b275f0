/*
 * Builds the right-click entries that take a photo out of the project or reset its edit. Both pass
 * the same gate, which asks for confirmation only when the editor reports an edit to lose. Both
 * then clear the photo's software cache, and removal goes on to drop the photo from the project.
 */
import type { LibraryPhoto } from '#shared/library-types';
import { useEditorStore } from '../../stores/editor';
import { askConfirm, type MenuItem } from '../../ui';

/** What a right click on a photo of the strip offers. */
export function usePhotoMenu() {
  const editor = useEditorStore();

  /** Neither has a way back: the steps go with the edit. */
  const mayLoseEdit = async (
    photo: LibraryPhoto,
    question: { title: string; text: string; action: string },
  ) => !(await editor.hasEditToLose(photo)) || askConfirm({ ...question, danger: true });

  async function removeFromProject(photo: LibraryPhoto) {
    const { id, name } = photo;
    const agreed = await mayLoseEdit(photo, {
      title: `移除「${name}」并删除它的修图？`,
      text: '这张照片已有修图效果，移除后无法恢复。电脑里的原文件不会删除。',
      action: '移除',
    });
    if (!agreed) return;
    // A failed clearing is only logged, so the photo still leaves the project below.
    await editor
      .clearPhotoSoftwareCache(id, { skipLiveReset: true, silent: true })
      .catch((failure) => console.error('[film strip] clearing a removed photo failed:', failure));
    editor.removePhotoFromProject(id);
  }

  async function clearEdit(photo: LibraryPhoto) {
    const agreed = await mayLoseEdit(photo, {
      title: `重置「${photo.name}」的修图效果？`,
      text: '这张照片的修图和历史记录会一起删除，无法撤销。',
      action: '重置',
    });
    // The photo stays in the project here; only its edit is cleared.
    if (agreed) await editor.clearPhotoSoftwareCache(photo.id);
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
      run: () => void clearEdit(photo),
    },
  ];
}
