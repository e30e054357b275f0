import { ref } from 'vue';
import { EMPTY_IMPORT_MESSAGE } from '#shared/folder-picker-copy';
import { useLibraryStore } from '../stores/library';
import { showToast } from '../ui';

export const carriesFiles = (event: DragEvent) => event.dataTransfer?.types.includes('Files') ?? false;

/** Whether the drag leaves the element that listens, and not only one inside it. */
export const isLeaving = (event: DragEvent) =>
  !(event.currentTarget as Element).contains(event.relatedTarget as Node | null);

/** In the order of the drop, without files that have no path. */
export function pathsFromDataTransfer(event: DragEvent): string[] {
  const files = [...(event.dataTransfer?.files ?? [])];
  return files.map((file) => api.library.getPathForFile(file)).filter(Boolean);
}

/** Photos and folders dropped on a page of the open project join it. The listeners go to the page. */
export function usePhotoDrop() {
  const library = useLibraryStore();
  const isDraggingOver = ref(false);

  async function add(paths: readonly string[]) {
    if (await library.addPathsFromDrop(paths)) return;
    showToast(library.error ?? EMPTY_IMPORT_MESSAGE, { tone: 'error', duration: 3500 });
  }

  return {
    isDraggingOver,
    dropListeners: {
      dragover(event: DragEvent) {
        event.preventDefault();
        if (carriesFiles(event)) isDraggingOver.value = true;
      },
      dragleave(event: DragEvent) {
        if (isLeaving(event)) isDraggingOver.value = false;
      },
      drop(event: DragEvent) {
        event.preventDefault();
        isDraggingOver.value = false;
        const paths = pathsFromDataTransfer(event);
        if (paths.length > 0) void add(paths);
      },
    },
  };
}
