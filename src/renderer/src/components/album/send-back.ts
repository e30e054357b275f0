import { showToast } from '../../lib/toast';
import { useWorkspaceStore } from '../../stores/workspace';

/** Opens the batch export for photos that are finished here and missing in the album. */
export function sendBack(photoIds: readonly string[]): void {
  const workspace = useWorkspaceStore();
  if (photoIds.length === 0) return workspace.setProjectSubPage('library');
  const { ok, message } = workspace.requestBatchExportUpload(photoIds);
  if (!ok) showToast(message);
}
