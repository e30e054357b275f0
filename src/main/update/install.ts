import { execFile, spawn } from 'node:child_process';
import { createReadStream, existsSync } from 'node:fs';
import { mkdir, readdir, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { errorMessage } from '#shared/error-message';
import { systemErrorText } from '#shared/system-error-text';
import type { AppActionResult } from '#shared/update-types';
import { runningAppImage } from '#shell/app-image';
import { removeAbandoned } from '#shell/left-behind';
import type { DesktopShell } from '#shell/port';
import { replaceFile, temporaryPath } from '#shell/replace-file';
import { renameSync } from '#shell/rename';

type Shell = Pick<DesktopShell, 'openExternal' | 'quit' | 'restart' | 'showItemInFolder'>;

/** What an update takes the place of while it runs. Null: only an installer can, once the application has ended. */
export function runningApplication(program = process.execPath): string | null {
  return runningAppImage() ?? /^(.+\.app)\/Contents\//.exec(program)?.[1] ?? null;
}

/** Puts what is ready in the application's place. */
type Place = () => void | Promise<void>;

async function prepareApplication(application: string, update: string, signal?: AbortSignal): Promise<Place> {
  // As large as the application, it would lie in the cache until the next update.
  const discard = () => rm(update, { force: true }).catch(() => {});
  if (application.endsWith('.app')) {
    const place = await unpackBundle(application, update, signal);
    return () => place().then(discard);
  }
  // At once: the running one goes on with the file that it was started from.
  await replaceFile(application, contentOf(update, signal), { mode: 0o755 });
  await discard();
  return () => {};
}

/** Opened when it is wanted: nobody would hear the failure of a stream that isn't read. */
async function* contentOf(file: string, signal?: AbortSignal): AsyncGenerator<Uint8Array> {
  yield* createReadStream(file, { signal });
}

/** Beside the running one, which still needs its files. Nothing remains of a copy that is given up. */
async function unpackBundle(bundle: string, archive: string, signal?: AbortSignal) {
  const folder = temporaryPath(dirname(bundle));
  const clear = () => rm(folder, { recursive: true, force: true });
  await mkdir(folder);
  try {
    await promisify(execFile)('ditto', ['-x', '-k', archive, folder], { signal });
    const [unpacked] = await readdir(folder);
    if (!unpacked) throw new Error('the archive is empty');
    return async () => {
      const former = join(folder, 'former');
      try {
        renameSync(bundle, former);
        try {
          renameSync(join(folder, unpacked), bundle);
        } catch (error) {
          renameSync(former, bundle);
          throw error;
        }
      } catch (error) {
        // It could not be put back: this is the only copy.
        if (!existsSync(former)) await clear();
        throw error;
      }
      await clear();
    };
  } catch (error) {
    await clear();
    throw error;
  }
}

/** Where a machine stopped in the middle, a file as large as the application still lies beside it. */
export function removeBrokenOffCopies(application: string) {
  void removeAbandoned(dirname(application), application.endsWith('.app') ? 'folder' : 'file');
}

/** Installs updates in the place of the running application; null: by their own installer. */
export function createInstallation(shell: Shell, application: string | null) {
  /** Of an update that the user has asked for: what must wait until nothing of the application is needed any more. */
  let place: Place | undefined;

  return {
    /** Ends the application, and has the update take its place. */
    async install(installer: string): Promise<AppActionResult> {
      if (!application) {
        place = () => shell.openExternal(installer);
        void shell.quit();
        return { ok: true };
      }
      try {
        place = await prepareApplication(application, installer);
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
    },

    /** The last work at the end. An update may have been loaded that nobody has asked to install. */
    async finish(downloaded: string | null, signal: AbortSignal, restarts: boolean) {
      // The installer and the application that starts anew would be in each other's way: it has its turn at the next end.
      if (!application && restarts) return;
      if (place) return place();
      if (!downloaded) return;
      if (application) await (await prepareApplication(application, downloaded, signal))();
      // It waits for this process to end.
      else spawn(downloaded, ['/S'], { detached: true, stdio: 'ignore' }).unref();
    },
  };
}
