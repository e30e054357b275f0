import { computed, ref } from 'vue';
import { failureText } from '../../lib/failure-text';
import { homeDropHintText } from '../../lib/project-drop';
import { useWorkspaceStore } from '../../stores/workspace';
import { carriesFiles, pathsFromDataTransfer, isLeaving } from '../photo-drop';

const IMPORT_FAILED = '导入失败';

const cardUnder = (event: DragEvent) =>
  (event.target as Element).closest<HTMLElement>('[data-project-id]')?.dataset.projectId ?? null;

/** Files dropped on the page become a project; on a card, they join that project. */
export function useProjectDrops(isInTrash: () => boolean, tell: (text: string) => void) {
  const workspace = useWorkspaceStore();
  const isDraggingOver = ref(false);
  const dropHoverProjectId = ref<string | null>(null);
  /** 0 when the drag may carry folders. */
  const dropFileCount = ref(0);
  let dropBusy = false;

  const find = (id: string | null) => workspace.projects.find((project) => project.id === id);

  const hint = computed(() => {
    const project = find(dropHoverProjectId.value);
    const isTrashed = project && (isInTrash() || project.deletedAt);
    return homeDropHintText({
      target: !project ? 'blank' : isTrashed ? 'trash-card' : 'card',
      kind: 'selection',
      fileCount: dropFileCount.value,
      projectName: project?.name,
    });
  });

  function follow(event: DragEvent) {
    if (!carriesFiles(event)) return;
    isDraggingOver.value = true;
    dropHoverProjectId.value = cardUnder(event);
    const items = [...event.dataTransfer!.items].filter((item) => item.kind === 'file');
    // The browser tells no more than types before the drop. Folders have none, nor have photos of a kind that this system
    // doesn't know, such as "DSC.NEF".
    dropFileCount.value = items.every(({ type }) => type !== '') ? items.length : 0;
  }

  function leave(event: DragEvent) {
    if (isLeaving(event)) endDrag();
  }

  function endDrag() {
    isDraggingOver.value = false;
    dropHoverProjectId.value = null;
  }

  async function handleDrop(event: DragEvent) {
    const target = find(cardUnder(event));
    endDrag();
    const paths = pathsFromDataTransfer(event);
    if (dropBusy || paths.length === 0) return;
    dropBusy = true;
    try {
      if (!target) await workspace.createProjectFromDrop(paths);
      else if (isInTrash() || target.deletedAt) tell('该项目在回收站，请先还原后再导入');
      else {
        const count = await workspace.addPhotosToProject(target.id, paths);
        tell(count > 0 ? `已导入 ${count} 张到《${target.name}》` : '没有新的可导入照片');
      }
    } catch (error) {
      console.error(`[home] ${target ? 'addPhotosToProject' : 'createProjectFromDrop'} failed:`, error);
      tell(failureText(error, IMPORT_FAILED));
    } finally {
      dropBusy = false;
    }
  }

  return { isDraggingOver, dropHoverProjectId, hint, follow, leave, handleDrop };
}
