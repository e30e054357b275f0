/*
 * Ties the folders, the single instance, the browser window, visited pages and exit work into one
 * life cycle. Start-up makes the folders private, claims the instance and only then begins the
 * browser, whose promise openWindow picks up later. Signals, a closed window, a failure and the
 * returned quit and restart all lead to end, which runs once and finishes by exiting the process.
 * The window, the open visits and the promise of the ending are shared by the closures, so
 * callbacks see their current state.
 */
import { mkdir } from 'node:fs/promises';
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { errorMessage } from '#shared/error-message';
import { runningAppImage } from './app-image';
import { withinTime } from './closing';
import { systemDesktop, type Desktop } from './desktop';
import { findFolders, keepToUser } from './folders';
import type { DesktopShell, ExitWork, GraphicsDevice, ShellOptions } from './port';
import { createSchemes } from './schemes';
import { openOnce } from './single-dialogs';
import { becomeOnlyInstance } from './single-instance';
import { desktopOfTest, isDrivenByTest, letTestDrive } from './test-driver';
import { readSecretKey } from './secret-key';
import { ensureUtf8Locale } from './utf8-locale';
import { openVisit, type OpenVisit } from './visit-page';
import { beginWindow, openBrowserWindow, type BrowserWindow } from './window';

/** The time for all work that was registered for the end of the process. */
const exitTimeoutMs = 5000;
/** Of that, what is left to those that have to give up. */
const cleanUpMs = 1000;

export async function openDesktopShell(options: ShellOptions): Promise<DesktopShell> {
  const { name, title } = options;
  const folders = findFolders(name);
  const desktop: Desktop = isDrivenByTest ? desktopOfTest() : systemDesktop(options.windowsProgram);
  const schemes = createSchemes();
  const exitWork: ExitWork[] = [];
  const visits = new Set<OpenVisit>();
  let window: BrowserWindow | null = null;
  let ending: Promise<never> | null = null;

  // Runs beside the folder work and is awaited further down, before the browser is begun.
  const hasLocale = ensureUtf8Locale();
  await keepToUser(folders.data);
  await keepToUser(folders.cache);
  // A second profile has one of its own, where dialogs begin.
  await mkdir(folders.pictures, { recursive: true }).catch(() => {});
  const instance = await becomeOnlyInstance(folders.data, () => {
    if (ending) return 'closing';
    window?.raise().catch((error) => console.error('[shell] the window could not be raised:', error));
    return 'raised';
  });
  // Nothing has been begun yet that needs end: neither the browser nor any exit work.
  if (!instance) process.exit(0);
  await hasLocale;
  const sizeFile = join(folders.data, 'window.json');
  const begun = beginWindow(options, sizeFile, schemes);
  // A failure is told when the window is to open.
  await Promise.allSettled([begun]);

  // What was registered last runs first, one after the other. All share one signal that aborts
  // after 5000 - 1000 = 4000 ms, and a work that throws is logged without stopping the next.
  // Reversing in place is fine because this runs once.
  async function runExitWork(restarts: boolean) {
    const signal = AbortSignal.timeout(exitTimeoutMs - cleanUpMs);
    for (const work of exitWork.reverse()) {
      try {
        await work(signal, restarts);
      } catch (error) {
        console.error('[shell] work at the end failed:', error);
      }
    }
  }

  /** Every road out of the application. */
  function end({ restart = false, status = 0 } = {}): Promise<never> {
    // The first call decides: a restart asked for after a quit gets the promise of the quit, and
    // nothing starts again.
    ending ??= (async () => {
      for (const visit of visits) visit.close();
      if (window) await window.close();
      else await abandonWindow();
      await withinTime(runExitWork(restart), exitTimeoutMs, 'work at the end takes too long');
      // The instance is given up before a restart spawns the next process, which has to become the
      // only instance itself.
      instance?.close();
      if (restart) startAgain();
      return process.exit(status);
    })();
    return ending;
  }

  /** It didn't open yet. */
  async function abandonWindow() {
    // If the browser failed to begin, this yields undefined and both steps below do nothing.
    const { browser } = (await begun.catch(() => null)) ?? {};
    browser?.kill();
    await browser?.exited;
  }

  // A listener replaces Node's default of dying at once, so the exit work gets its turn.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => void end());
  // Nobody is left to drive it.
  if (isDrivenByTest) process.on('disconnect', () => void end());

  /** Whoever has started it with a double click sees no terminal: without a dialog program, a notification must do. */
  const tell = (text: string) =>
    desktop.dialogs.message({ title, text, kind: 'error' }).catch(() => desktop.notify(title, text));

  async function fail(error: unknown): Promise<never> {
    // A window that breaks while the application ends is no news to the user: no dialog, and the
    // status stays that of the first call.
    if (ending) return ending;
    console.error('[shell] the window could not be opened:', error);
    await tell(errorMessage(error));
    return end({ status: 1 });
  }

  function openOutside(address: string) {
    if (!/^https?:/.test(address)) return;
    desktop.openExternal(address).catch((error) => console.error('[shell]', error));
  }

  return {
    ...desktop,
    dialogs: openOnce(desktop.dialogs),
    folders,
    serveScheme: schemes.serve,
    async openWindow(windowOptions) {
      try {
        window = await openBrowserWindow(await begun, windowOptions, {
          schemes,
          sizeFile,
          openOutside,
          isEnding: () => ending !== null,
          onShown: (browser) => desktop.adoptWindow?.(browser),
          onCloseWish: () => void end(),
          onStorageSetAside: (file) =>
            void tell(`保存项目、标记和设置的文件已损坏，部分内容可能已丢失。损坏的文件已保留：\n${file}`),
          onReopened(reopened) {
            desktop.notify(title, '窗口意外关闭，已重新打开。');
            if (isDrivenByTest) letTestDrive(reopened.devTools, reopened.page);
          },
        });
      } catch (error) {
        return fail(error);
      }
      // The end may have begun while the window was opening. The caller then waits on a promise
      // that ends with the process instead of getting a window.
      if (ending) return ending;
      // During an ending this only meets the promise that is already there; otherwise a normal
      // close gives status 0 and a rejection goes through fail with status 1.
      window.closed.then(() => end(), fail);
      if (isDrivenByTest) letTestDrive(window.devTools, window.page);
      return window;
    },
    async graphics() {
      if (!window) throw new Error('The window is not open yet');
      const { gpu } = await window.devTools.send<{ gpu: { devices: GraphicsDevice[] } }>(
        'SystemInfo.getInfo',
      );
      // The first device listed counts as the active one.
      return gpu.devices.map(({ vendorId }, index) => ({ vendorId, active: index === 0 }));
    },
    isPageStored: async () => !window || window.isStored(),
    async visitPage(options) {
      const visit = await openVisit(options, openOutside);
      visits.add(visit);
      // Also after a failure the visit leaves the set, so end closes just those still open.
      return visit.ended.finally(() => visits.delete(visit));
    },
    secretKey: () => readSecretKey(name, join(folders.data, 'secret-key')),
    onExit(work) {
      exitWork.push(work);
    },
    quit: () => end(),
    restart: () => end({ restart: true }),
  };
}

function startAgain() {
  // An AppImage's files vanish with this process.
  const appImage = runningAppImage();
  // An AppImage brings its own program and script, so both leading entries of argv are dropped.
  // Otherwise the script stays: argv [node, main.js, --x] gives execPath, the flags for Node,
  // main.js and --x.
  const [program, ...args] = appImage
    ? [appImage, ...process.argv.slice(2)]
    : [process.execPath, ...process.execArgv, ...process.argv.slice(1)];
  spawn(program, args, { stdio: 'inherit', detached: true, windowsHide: true }).unref();
}
