import { attachToPage, startBrowser } from './browser';
import type { DevToolsSession } from './devtools';
import type { PageVisit } from './port';

export interface OpenVisit {
  page: DevToolsSession;
  /** True when the page came to the address at which the visit ends, false when the user closed the window. */
  ended: Promise<boolean>;
  close(): void;
}

/**
 * Shows an outside page in a browser of its own: with a fresh profile, and without anything of the
 * application's page.
 */
export async function openVisit(
  { address, finishedAddress, width, height, trustedKeys = [], mayShow }: PageVisit,
  openOutside: (address: string) => void,
): Promise<OpenVisit> {
  if (!mayShow(address)) throw new Error('这个页面的地址不可信，没有打开。');
  const browser = await startBrowser('about:blank', { width, height }, trustArguments(trustedKeys));
  const { devTools } = browser;
  let isFinished = false;

  const close = () => devTools.tell('Browser.close');
  const ended = browser.exited.then(() => isFinished);

  interface TargetEvent {
    targetInfo: { targetId: string; type: string };
  }
  const opened = new Promise<string>((resolve) => {
    let window: string | null = null;
    devTools.on<TargetEvent>('Target.targetCreated', ({ targetInfo: { targetId, type } }) => {
      if (type !== 'page') return;
      if (!window) resolve((window = targetId));
      else devTools.tell('Target.closeTarget', { targetId });
    });
    devTools.on<{ targetId: string }>('Target.targetDestroyed', ({ targetId }) => {
      if (targetId === window) close();
    });
  });
  devTools.tell('Target.setDiscoverTargets', { discover: true });
  const { targetId, page } = await attachToPage(browser, opened);

  function go(url: string) {
    if (mayShow(url)) page.tell('Page.navigate', { url });
    else if (/^https?:/.test(url)) openOutside(url);
  }

  interface PausedRequest {
    requestId: string;
    frameId: string;
    request: { url: string };
  }
  page.on<PausedRequest>('Fetch.requestPaused', ({ requestId, frameId, request: { url } }) => {
    // What a page embeds, such as a picture puzzle, may come from elsewhere.
    if (frameId !== targetId || mayShow(url)) page.tell('Fetch.continueRequest', { requestId });
    else {
      page.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
      go(url);
    }
  });
  // Of a link that asks for a window of its own, which is closed at once.
  page.on<{ url: string }>('Page.windowOpen', ({ url }) => go(url));
  page.on<{ frame: { id: string; url: string } }>('Page.frameNavigated', ({ frame }) => {
    if (!finishedAddress || frame.id !== targetId || !frame.url.startsWith(finishedAddress)) return;
    isFinished = true;
    close();
  });
  await Promise.all([
    page.send('Page.enable'),
    page.send('Fetch.enable', { patterns: [{ urlPattern: '*', resourceType: 'Document' }] }),
  ]);
  page.tell('Page.navigate', { url: address });
  return { page, ended, close };
}

/** The second flag keeps the browser from warning about the first. */
const trustArguments = (keys: readonly string[]) =>
  keys.length > 0 ? [`--ignore-certificate-errors-spki-list=${keys.join()}`, '--test-type'] : [];
