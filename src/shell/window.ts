import { readFile } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import { attachToPage, startBrowser, type Browser } from './browser';
import { answerUnloadQuestions, letPageFinish, withinTime, type LeavingListeners } from './closing';
import type { DevTools, DevToolsSession } from './devtools';
import { resolveFilePaths } from './file-paths';
import type { ShellSetup } from './page/messages';
import { startPageServer, type PageAreas, type PageServer } from './page-server';
import { createSessionItems, openPageStorage } from './page-storage';
import type { ShellOptions, ShellWindow, WindowOptions } from './port';
import { answerPausedRequests, type Schemes } from './schemes';
import { keepWindowSize, maximizeWindow, raiseWindow, readWindowSize, type WindowSize } from './window-size';

export interface BrowserWindow extends ShellWindow {
  readonly devTools: DevTools;
  readonly page: DevToolsSession;
  isStored(): Promise<boolean>;
  /** Lets the page finish its writes, then ends the browser. */
  close(): Promise<void>;
}

export interface WindowSurroundings extends LeavingListeners {
  schemes: Schemes;
  /** The application ends: a browser that goes now has not crashed. */
  isEnding(): boolean;
  /** Hears the browser's process. */
  onShown(browser: number): void;
  /** The browser had crashed, and another one shows the page again. */
  onReopened(window: BrowserWindow): void;
  /** The page's storage was damaged; this file holds what it was. */
  onStorageSetAside(file: string): void;
  /** Keeps how large the user left the window. */
  sizeFile: string;
}

/** A window whose page waits at the door. */
export interface BegunWindow {
  server: PageServer;
  size: WindowSize;
  browser: Browser;
}

/** The browser starts while the application is still being loaded. */
export async function beginWindow(
  { page, width, height }: ShellOptions,
  sizeFile: string,
  schemes: Schemes,
): Promise<BegunWindow> {
  const [size, server] = await Promise.all([
    readWindowSize(sizeFile, { width, height }),
    startPageServer(page, schemes),
  ]);
  const browser = await startBrowser(`${server.origin}/`, size);
  await server.takeConnections();
  return { server, size, browser };
}

/** Two crashes within this time will not be the last. */
const CRASH_PAUSE_MS = 10_000;

export async function openBrowserWindow(
  { server, size, browser: firstBrowser }: BegunWindow,
  options: WindowOptions,
  surroundings: WindowSurroundings,
): Promise<BrowserWindow> {
  const { schemes, sizeFile, openOutside, isEnding } = surroundings;
  let tellStorageFailure = () => {};
  let pageLoaded = () => {};
  const loaded = new Promise<void>((resolve) => (pageLoaded = resolve));
  const [preload, storage] = await Promise.all([
    readFile(options.preload, 'utf8'),
    openPageStorage(options.storage, () => tellStorageFailure()),
  ]);
  const areas: PageAreas = { local: storage, session: createSessionItems() };
  const setup: ShellSetup = {
    secret: server.secret,
    settings: options.settings,
    schemes: schemes.names,
    mac: process.platform === 'darwin',
  };

  async function showPage(browser: Browser) {
    const { devTools } = browser;
    const { targetId, page } = await attachToPage(browser, findPage(devTools, server.origin, openOutside));
    tellStorageFailure = () =>
      page.tell('Runtime.evaluate', { expression: `dispatchEvent(new Event('pellux:storage-failed'))` });
    const { reloadAtOnce } = answerUnloadQuestions(page, server.origin, surroundings);
    server.onLost(() => {
      if (isEnding()) return;
      console.error('[shell] the page lost its connection and is loaded again');
      reloadAtOnce();
    });
    let hasCrashed = false;
    page.on('Page.loadEventFired', () => {
      hasCrashed = false;
      pageLoaded();
    });
    page.on('Inspector.targetCrashed', () => {
      // It can't even be loaded again: the browser has lost what starts its processes.
      if (hasCrashed) return browser.kill();
      hasCrashed = true;
      console.error('[shell] the page crashed and is loaded again');
      page.tell('Page.reload');
    });
    answerWishes(page, server, areas, openOutside);
    await Promise.all([
      page.send('Page.enable'),
      answerPausedRequests(page, schemes),
      page.send('Inspector.enable'),
      injectScript(page, server.origin, `const shellSetup = ${JSON.stringify(setup)};\n${preload}`),
    ]);
    if (size.maximized) await maximizeWindow(devTools, targetId);
    server.letPageIn(areas);
    surroundings.onShown(browser.process);
    return { browser, devTools, page, targetId };
  }

  let shown = await showPage(firstBrowser);
  let isOpen = true;

  /** The main process has all that the user did, and perhaps an export at work: a crash must not end it. */
  async function staysOpen() {
    for (let lastCrash = -Infinity; ; lastCrash = performance.now()) {
      const { inOrder } = await shown.browser.exited;
      if (inOrder || isEnding()) return;
      if (performance.now() - lastCrash < CRASH_PAUSE_MS) throw new Error('窗口反复意外关闭。');
      console.error('[shell] the browser crashed and is started again');
      server.closeDoor();
      shown = await showPage(await startBrowser(`${server.origin}/`, size));
      if (isEnding()) shown.browser.kill();
      else surroundings.onReopened(window);
    }
  }
  const closed = staysOpen().finally(async () => {
    isOpen = false;
    server.close();
    await storage.written();
  });
  await Promise.race([server.connected, closed, preloadTimeout()]);
  if (storage.setAside) surroundings.onStorageSetAside(storage.setAside);

  const window: BrowserWindow = {
    connection: server.connection,
    loaded,
    closed,
    get devTools() {
      return shown.devTools;
    },
    get page() {
      return shown.page;
    },
    isStored: storage.written,
    raise: () => raiseWindow(shown.devTools, shown.targetId),
    async close() {
      if (!isOpen) return;
      const { devTools, page, targetId } = shown;
      await keepWindowSize(sizeFile, size, devTools, targetId).catch(() => {});
      await letPageFinish(page, options.closeTimeoutMs ?? 3000);
      devTools.tell('Browser.close');
      await withinTime(closed, 3000, 'the browser does not end');
      shown.browser.kill();
      await closed.catch(() => {});
    },
  };
  return window;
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
  areas: PageAreas,
  openOutside: (address: string) => void,
) {
  server.onWish((wish, value) => {
    if (wish.wish === 'open') openOutside(wish.address);
    else if (wish.wish === 'store') areas[wish.area].set(wish.key, value);
    else if (wish.wish === 'forget') areas[wish.area].remove(wish.key);
    else {
      resolveFilePaths(page, server.secret, wish.id).then(
        (paths) => server.reply({ id: wish.id, paths }),
        // Of a page that is gone.
        (error) => console.error('[shell] the paths of dropped files could not be found:', error),
      );
    }
  });
}
