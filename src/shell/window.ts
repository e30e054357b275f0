import { readFile } from 'node:fs/promises';
import { findBrowser, removeStaleProfiles, startBrowser } from './browser';
import { letPageFinish, withinTime } from './closing';
import type { DevTools, DevToolsSession } from './devtools';
import { resolveFilePaths } from './file-paths';
import type { ShellSetup } from './page/messages';
import { startPageServer, type PageServer } from './page-server';
import { openPageStorage, type PageStorage } from './page-storage';
import type { ShellWindow, WindowOptions } from './port';
import type { Schemes } from './schemes';

export interface BrowserWindow extends ShellWindow {
  readonly devTools: DevTools;
  readonly page: DevToolsSession;
  /** Lets the page finish its writes, then ends the browser. */
  close(): Promise<void>;
}

export interface WindowSurroundings {
  schemes: Schemes;
  openOutside(address: string): void;
  /** The user wants the window gone. */
  onCloseWish(): void;
}

export async function openBrowserWindow(
  options: WindowOptions,
  { schemes, openOutside, onCloseWish }: WindowSurroundings,
): Promise<BrowserWindow> {
  const program = findBrowser();
  if (!program) throw new Error('没有找到可用的浏览器。请安装 Chromium、Google Chrome 或 Microsoft Edge。');
  void removeStaleProfiles();
  const [preload, storage, server] = await Promise.all([
    readFile(options.preload, 'utf8'),
    openPageStorage(options.storage),
    startPageServer(options.page, schemes),
  ]);
  const browser = await startBrowser(program, `${server.origin}/`, options);
  const { devTools } = browser;
  const closed = browser.exited.then(async () => {
    server.close();
    await storage.written();
  });

  const targetId = await Promise.race([
    findPage(devTools, server.origin, openOutside),
    closed.then(() => {
      throw new Error(`浏览器没有启动：${program}`);
    }),
  ]);
  const { sessionId } = await devTools.send<{ sessionId: string }>('Target.attachToTarget', {
    targetId,
    flatten: true,
  });
  const page = devTools.session(sessionId);
  answerUnloadQuestions(page, { origin: server.origin, openOutside, onCloseWish });
  answerWishes(page, server, openOutside);
  keepStorage(page, storage);
  serveSchemes(page, schemes);

  const setup: ShellSetup = {
    secret: server.secret,
    settings: options.settings,
    schemes: schemes.names,
    mac: process.platform === 'darwin',
  };
  const [, , , , { identifier: storageScript }] = await Promise.all([
    page.send('Page.enable'),
    page.send('DOMStorage.enable'),
    page.send('Fetch.enable', { patterns: schemes.names.map((name) => ({ urlPattern: `${name}*` })) }),
    page.send('Inspector.enable'),
    injectScript(page, server.origin, putStorageBack(storage)),
    injectScript(page, server.origin, `const shellSetup = ${JSON.stringify(setup)};\n${preload}`),
  ]);
  server.letPageIn();
  await server.connected;
  // After a reload, the browser's own storage is the newer one.
  void page.send('Page.removeScriptToEvaluateOnNewDocument', { identifier: storageScript });

  return {
    connection: server.connection,
    closed,
    devTools,
    page,
    async raise() {
      const { windowId, bounds } = await devTools.send<{
        windowId: number;
        bounds: { windowState: string };
      }>('Browser.getWindowForTarget', { targetId });
      if (bounds.windowState === 'minimized') {
        await devTools.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } });
      }
      await page.send('Page.bringToFront');
    },
    async close() {
      await letPageFinish(page, options.closeTimeoutMs ?? 3000);
      void devTools.send('Browser.close').catch(() => {});
      await withinTime(closed, 3000, 'the browser does not end');
      browser.kill();
      await closed;
    },
  };
}

interface TargetInfo {
  targetId: string;
  type: string;
  url: string;
}

/** The first page is the window. A page that opens later does not belong into the application. */
function findPage(
  devTools: DevTools,
  origin: string,
  openOutside: (address: string) => void,
): Promise<string> {
  return new Promise((resolve, reject) => {
    let found = false;
    devTools.on<{ targetInfo: TargetInfo }>('Target.targetCreated', ({ targetInfo }) => {
      if (targetInfo.type !== 'page') return;
      if (!found && targetInfo.url.startsWith(origin)) {
        found = true;
        resolve(targetInfo.targetId);
      } else {
        void devTools.send('Target.closeTarget', { targetId: targetInfo.targetId }).catch(() => {});
        if (!targetInfo.url.startsWith(origin)) openOutside(targetInfo.url);
      }
    });
    devTools.send('Target.setDiscoverTargets', { discover: true }).catch(reject);
  });
}

/** Wrapped in a function, so that the page finds no names but those that the script gives it on purpose. */
async function injectScript(page: DevToolsSession, origin: string, script: string) {
  const source = `(() => {\nif (location.origin !== '${origin}' || self !== top) return;\n${script}\n})();`;
  return page.send<{ identifier: string }>('Page.addScriptToEvaluateOnNewDocument', { source });
}

function putStorageBack(storage: PageStorage): string {
  return `for (const [key, value] of ${JSON.stringify(storage.entries())}) localStorage.setItem(key, value);`;
}

function keepStorage(page: DevToolsSession, storage: PageStorage) {
  interface Change {
    storageId: { isLocalStorage: boolean };
    key: string;
    newValue: string;
  }
  const onLocal = (event: string, apply: (change: Change) => void) =>
    page.on<Change>(`DOMStorage.${event}`, (change) => change.storageId.isLocalStorage && apply(change));
  onLocal('domStorageItemAdded', ({ key, newValue }) => storage.set(key, newValue));
  onLocal('domStorageItemUpdated', ({ key, newValue }) => storage.set(key, newValue));
  onLocal('domStorageItemRemoved', ({ key }) => storage.remove(key));
  onLocal('domStorageItemsCleared', () => storage.clear());
}

function serveSchemes(page: DevToolsSession, schemes: Schemes) {
  page.on<{ requestId: string; request: { url: string } }>(
    'Fetch.requestPaused',
    async ({ requestId, request }) => {
      const { status, headers = {}, body = '' } = await schemes.answer(request.url);
      const answer = {
        requestId,
        responseCode: status,
        responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
        body: Buffer.from(body as Uint8Array).toString('base64'),
      };
      // The page may have dropped the request meanwhile.
      await page.send('Fetch.fulfillRequest', answer).catch(() => {});
    },
  );
}

function answerWishes(page: DevToolsSession, server: PageServer, openOutside: (address: string) => void) {
  server.onWish(async (wish) => {
    if (wish.wish === 'open') openOutside(wish.address);
    else {
      const paths = await resolveFilePaths(page, server.secret, wish.id);
      server.reply({ id: wish.id, paths });
    }
  });
}

/**
 * The browser asks the same question before the window closes and before the page goes elsewhere. Only a
 * navigation has told its address before.
 */
function answerUnloadQuestions(
  page: DevToolsSession,
  { origin, openOutside, onCloseWish }: Omit<WindowSurroundings, 'schemes'> & { origin: string },
) {
  let destination: string | null = null;
  let reloading = false;
  const answer = (accept: boolean) =>
    page.send('Page.handleJavaScriptDialog', { accept }).catch(() => {
      // The window went away while it asked.
    });

  async function reload() {
    await letPageFinish(page, 3000);
    reloading = true;
    await page.send('Page.reload');
  }

  for (const event of ['Page.frameRequestedNavigation', 'Page.frameStartedNavigating']) {
    page.on<{ url: string }>(event, ({ url }) => (destination = url));
  }
  page.on('Page.javascriptDialogClosed', () => (destination = null));
  page.on('Page.frameNavigated', () => {
    destination = null;
    reloading = false;
  });
  page.on<{ type: string }>('Page.javascriptDialogOpening', ({ type }) => {
    if (type !== 'beforeunload') return;
    void answer(reloading);
    if (reloading) return;
    if (destination === null) onCloseWish();
    else if (destination.startsWith(origin)) void reload();
    else openOutside(destination);
  });
  // The browser asks nothing on behalf of a page that the user has not touched yet.
  page.on('Page.loadEventFired', () => {
    void page.send('Runtime.evaluate', { expression: 'undefined', userGesture: true }).catch(() => {});
  });
  page.on('Inspector.targetCrashed', () => {
    console.error('[shell] the page crashed and is loaded again');
    void page.send('Page.reload').catch(() => {});
  });
}
