import { readFile } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import { startBrowser } from './browser';
import { answerUnloadQuestions, letPageFinish, withinTime, type LeavingListeners } from './closing';
import type { DevTools, DevToolsSession } from './devtools';
import { resolveFilePaths } from './file-paths';
import type { ShellSetup } from './page/messages';
import { startPageServer, type PageServer } from './page-server';
import { openPageStorage, type PageStorage } from './page-storage';
import type { ShellWindow, WindowOptions } from './port';
import { answerPausedRequests, type Schemes } from './schemes';
import { keepWindowSize, maximizeWindow, raiseWindow, readWindowSize } from './window-size';

export interface BrowserWindow extends ShellWindow {
  readonly devTools: DevTools;
  readonly page: DevToolsSession;
  /** Lets the page finish its writes, then ends the browser. */
  close(): Promise<void>;
}

export interface WindowSurroundings extends LeavingListeners {
  schemes: Schemes;
  /** Keeps how large the user left the window. */
  sizeFile: string;
}

export async function openBrowserWindow(
  options: WindowOptions,
  surroundings: WindowSurroundings,
): Promise<BrowserWindow> {
  const { schemes, sizeFile, openOutside } = surroundings;
  let tellStorageFailure = () => {};
  const [size, preload, storage, server] = await Promise.all([
    readWindowSize(sizeFile, options),
    readFile(options.preload, 'utf8'),
    openPageStorage(options.storage, () => tellStorageFailure()),
    startPageServer(options.page, schemes),
  ]);
  const browser = await startBrowser(`${server.origin}/`, size);
  const { devTools } = browser;
  let isOpen = true;
  const closed = browser.exited.then(async () => {
    isOpen = false;
    server.close();
    await storage.written();
  });

  const targetId = await Promise.race([
    findPage(devTools, server.origin, openOutside),
    closed.then(() => {
      throw new Error('浏览器没有启动。');
    }),
  ]);
  const { sessionId } = await devTools.send<{ sessionId: string }>('Target.attachToTarget', {
    targetId,
    flatten: true,
  });
  const page = devTools.session(sessionId);
  tellStorageFailure = () =>
    page.tell('Runtime.evaluate', { expression: `dispatchEvent(new Event('pellux:storage-failed'))` });
  answerUnloadQuestions(page, server.origin, surroundings);
  answerWishes(page, server, storage, openOutside);

  const setup: ShellSetup = {
    secret: server.secret,
    settings: options.settings,
    schemes: schemes.names,
    mac: process.platform === 'darwin',
  };
  await Promise.all([
    page.send('Page.enable'),
    answerPausedRequests(page, schemes),
    page.send('Inspector.enable'),
    injectScript(page, server.origin, `const shellSetup = ${JSON.stringify(setup)};\n${preload}`),
  ]);
  if (size.maximized) await maximizeWindow(devTools, targetId);
  server.letPageIn(storage);
  await Promise.race([server.connected, closed, preloadTimeout()]);

  return {
    connection: server.connection,
    closed,
    devTools,
    page,
    raise: () => raiseWindow(devTools, targetId),
    async close() {
      if (!isOpen) return closed;
      await keepWindowSize(sizeFile, size, devTools, targetId).catch(() => {});
      await letPageFinish(page, options.closeTimeoutMs ?? 3000);
      devTools.tell('Browser.close');
      await withinTime(closed, 3000, 'the browser does not end');
      browser.kill();
      await closed;
    },
  };
}

async function preloadTimeout() {
  await sleep(30_000, undefined, { ref: false });
  throw new Error('The preload script did not connect; see the console of the page');
}

interface TargetInfo {
  targetId: string;
  type: string;
  url: string;
}

/** The first page is the window. Pages that open later do not belong into the application. */
function findPage(
  devTools: DevTools,
  origin: string,
  openOutside: (address: string) => void,
): Promise<string> {
  return new Promise((resolve) => {
    let found = false;
    devTools.on<{ targetInfo: TargetInfo }>('Target.targetCreated', ({ targetInfo }) => {
      const { type, url, targetId } = targetInfo;
      if (type !== 'page' || url.startsWith('devtools:')) return;
      if (!found && (url === '' || url.startsWith(origin))) {
        found = true;
        resolve(targetId);
      } else {
        devTools.tell('Target.closeTarget', { targetId });
        if (!url.startsWith(origin)) openOutside(url);
      }
    });
    devTools.tell('Target.setDiscoverTargets', { discover: true });
  });
}

/** Wrapped in a function, so that the page finds no names but those that the script gives it on purpose. */
async function injectScript(page: DevToolsSession, origin: string, script: string) {
  const source = `(() => {\nif (location.origin !== '${origin}' || self !== top) return;\n${script}\n})();`;
  await page.send('Page.addScriptToEvaluateOnNewDocument', { source });
}

function answerWishes(
  page: DevToolsSession,
  server: PageServer,
  storage: PageStorage,
  openOutside: (address: string) => void,
) {
  server.onWish(async (wish) => {
    if (wish.wish === 'open') openOutside(wish.address);
    else if (wish.wish === 'store') storage.set(wish.key, wish.value);
    else if (wish.wish === 'forget') storage.remove(wish.key);
    else {
      const paths = await resolveFilePaths(page, server.secret, wish.id);
      server.reply({ id: wish.id, paths });
    }
  });
}
