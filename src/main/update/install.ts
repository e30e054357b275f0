import { createReadStream } from 'node:fs';
import { rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { errorMessage } from '#shared/error-message';
import { systemErrorText } from '#shared/system-error-text';
import type { AppActionResult } from '#shared/update-types';
import { removeAbandonedFiles } from '#shell/add-file';
import type { DesktopShell } from '#shell/port';
import { replaceFile } from '#shell/replace-file';

type Shell = Pick<DesktopShell, 'onExit' | 'openExternal' | 'quit' | 'restart' | 'showItemInFolder'>;

/** The running one goes on with the file that it was started from. Nothing remains of a copy that is given up. */
export async function replaceAppImage(appImage: string, installer: string, signal?: AbortSignal) {
  await replaceFile(appImage, createReadStream(installer, { signal }), { mode: 0o755 });
  // As large as the application, it would lie in the cache until the next update.
  await rm(installer, { force: true }).catch(() => {});
}

/** Where a machine stopped in the middle, a file as large as the application still lies beside it. */
export function removeBrokenOffCopies(appImage: string) {
  removeAbandonedFiles(dirname(appImage)).catch((error) =>
    console.error('[updater] what an earlier update left could not be removed:', errorMessage(error)),
  );
}

/** Ends the application, and has the update take its place. */
export async function installUpdate(
  shell: Shell,
  appImage: string | null,
  installer: string,
): Promise<AppActionResult> {
  if (!appImage) {
    // Once the page has written its last edits.
    shell.onExit(() => shell.openExternal(installer));
    void shell.quit();
    return { ok: true };
  }
  try {
    await replaceAppImage(appImage, installer);
  } catch (error) {
    console.error('[updater] the application could not be replaced:', errorMessage(error));
    void shell.showItemInFolder(installer).catch(() => {});
    const reason = systemErrorText(error) ?? '文件无法写入';
    return {
      ok: false,
      message: `无法自动替换应用：${reason}。新版本已在文件管理器中显示，请用它替换 ${appImage}`,
    };
  }
  void shell.restart();
  return { ok: true };
}
