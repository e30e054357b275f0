import { execFile, spawn } from 'node:child_process';
import { createReadStream, renameSync } from 'node:fs';
import { mkdir, readdir, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { errorMessage } from '#shared/error-message';
import { systemErrorText } from '#shared/system-error-text';
import type { AppActionResult } from '#shared/update-types';
import { removeAbandonedFiles } from '#shell/add-file';
import { runningAppImage } from '#shell/app-image';
import type { DesktopShell } from '#shell/port';
import { replaceFile, temporaryPath } from '#shell/replace-file';

type Shell = Pick<DesktopShell, 'onExit' | 'openExternal' | 'quit' | 'restart' | 'showItemInFolder'>;

/** What an update takes the place of while it runs. Null: only an installer can, once the application has ended. */
export function runningApplication(program = process.execPath): string | null {
  return runningAppImage() ?? /^(.+\.app)\/Contents\//.exec(program)?.[1] ?? null;
}

/** The running one goes on with the files that it was started from. Nothing remains of a copy that is given up. */
async function replaceApplication(application: string, update: string, signal?: AbortSignal) {
  if (application.endsWith('.app')) await replaceBundle(application, update, signal);
  else await replaceFile(application, contentOf(update, signal), { mode: 0o755 });
  // As large as the application, it would lie in the cache until the next update.
  await rm(update, { force: true }).catch(() => {});
}

/** Opened when it is wanted: nobody would hear the failure of a stream that isn't read. */
async function* contentOf(file: string, signal?: AbortSignal): AsyncGenerator<Uint8Array> {
  yield* createReadStream(file, { signal });
}

async function replaceBundle(bundle: string, archive: string, signal?: AbortSignal) {
  const folder = temporaryPath(dirname(bundle));
  await mkdir(folder);
  try {
    await promisify(execFile)('ditto', ['-x', '-k', archive, folder], { signal });
    const [unpacked] = await readdir(folder);
    const former = join(folder, 'former');
    renameSync(bundle, former);
    try {
      renameSync(join(folder, unpacked), bundle);
    } catch (error) {
      renameSync(former, bundle);
      throw error;
    }
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/** When the application ends without having been asked to install what it has loaded. */
export async function installAtEnd(application: string | null, update: string, signal: AbortSignal) {
  if (application) await replaceApplication(application, update, signal);
  // It waits for this process to end.
  else spawn(update, ['/S'], { detached: true, stdio: 'ignore' }).unref();
}

/** Where a machine stopped in the middle, a file as large as the application still lies beside it. */
export function removeBrokenOffCopies(application: string) {
  removeAbandonedFiles(dirname(application)).catch((error) =>
    console.error('[updater] what an earlier update left could not be removed:', errorMessage(error)),
  );
}

/** Ends the application, and has the update take its place. */
export async function installUpdate(
  shell: Shell,
  application: string | null,
  installer: string,
): Promise<AppActionResult> {
  if (!application) {
    // Once the page has written its last edits.
    shell.onExit(() => shell.openExternal(installer));
    void shell.quit();
    return { ok: true };
  }
  try {
    await replaceApplication(application, installer);
  } catch (error) {
    console.error('[updater] the application could not be replaced:', errorMessage(error));
    void shell.showItemInFolder(installer).catch(() => {});
    const reason = systemErrorText(error) ?? '文件无法写入';
    return {
      ok: false,
      message: `无法自动替换应用：${reason}。新版本已在文件管理器中显示，请用它替换 ${application}`,
    };
  }
  void shell.restart();
  return { ok: true };
}
