/*
 * Reveals a path through `api`; a rejected call ends in an error toast and doesn't reach the
 * caller.
 */
import { failureText } from './failure-text';
import { showToast } from './toast';

/** In the system's file manager. */
export async function showInFolder(path: string) {
  try {
    await api.app.showItemInFolder(path);
  } catch (failure) {
    showToast(failureText(failure, '无法打开文件夹'), { duration: 5000, tone: 'error' });
  }
}
