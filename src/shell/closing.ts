import type { DevToolsSession } from './devtools';

/**
 * Lets the page finish its last writes. The page listens for the event and hands over what must be done:
 * `addEventListener('pellux:before-close', (event) => event.detail.waitUntil(promise))`.
 */
export async function letPageFinish(page: DevToolsSession, timeoutMs: number) {
  const work = page.send('Runtime.evaluate', {
    expression: `(async () => {
      const work = [];
      const detail = { waitUntil: (promise) => work.push(promise) };
      dispatchEvent(new CustomEvent('pellux:before-close', { detail }));
      while (work.length > 0) await Promise.allSettled(work.splice(0));
    })()`,
    awaitPromise: true,
  });
  await withinTime(work, timeoutMs, 'the page is still writing');
}

/** Nothing may keep the application from ending: neither a failure nor work that never ends. */
export async function withinTime(work: Promise<unknown>, timeoutMs: number, complaint: string) {
  let timer: NodeJS.Timeout | undefined;
  const timeout = new Promise((_resolve, reject) => {
    timer = setTimeout(() => reject(new Error(`not done after ${timeoutMs} ms`)), timeoutMs);
  });
  await Promise.race([work, timeout])
    .catch((error) => console.error(`[shell] ${complaint}:`, error))
    .finally(() => clearTimeout(timer));
}

/**
 * Asks the page when its user wants the window gone, and at no other end. To stay open it cancels the event, and
 * tells the user why.
 */
async function agreesToClose(page: DevToolsSession): Promise<boolean> {
  let agrees = true;
  const answer = page
    .send<{ result: { value: boolean } }>('Runtime.evaluate', {
      expression: `dispatchEvent(new Event('pellux:close-wish', { cancelable: true }))`,
    })
    .then(({ result }) => (agrees = result.value));
  await withinTime(answer, 3000, 'the page does not answer');
  return agrees;
}

export interface LeavingListeners {
  /** The user wants the window gone. */
  onCloseWish(): void;
  /** The page wanted to go to another address. */
  openOutside(address: string): void;
}

/**
 * The page is never left without a question, and the answer is "stay": its writes come first. The browser
 * asks the same before the window closes and before a navigation, but tells a navigation's address just
 * before it asks.
 */
export function answerUnloadQuestions(
  page: DevToolsSession,
  origin: string,
  { onCloseWish, openOutside }: LeavingListeners,
): { reloadAtOnce(): void } {
  const none = { address: '', at: -Infinity };
  let navigation = none;
  let reloading = false;

  for (const event of ['Page.frameRequestedNavigation', 'Page.frameStartedNavigating']) {
    page.on<{ url: string }>(event, ({ url }) => (navigation = { address: url, at: performance.now() }));
  }
  for (const event of ['Page.frameNavigated', 'Page.navigatedWithinDocument']) {
    page.on(event, () => (navigation = none));
  }
  page.on<{ type: string }>('Page.javascriptDialogOpening', ({ type }) => {
    if (type !== 'beforeunload') return;
    page.tell('Page.handleJavaScriptDialog', { accept: reloading });
    if (reloading) return;
    // One that came to nothing long ago is not meant.
    if (performance.now() - navigation.at > 500) {
      void agreesToClose(page).then((agrees) => agrees && onCloseWish());
    } else if (navigation.address.startsWith(`${origin}/`)) void reload();
    else openOutside(navigation.address);
  });

  async function reload() {
    await letPageFinish(page, 3000);
    reloadAtOnce();
  }

  function reloadAtOnce() {
    reloading = true;
    page.tell('Page.reload');
  }

  page.on('Page.loadEventFired', () => {
    reloading = false;
    // The browser asks nothing on behalf of a page that the user has not touched yet.
    page.tell('Runtime.evaluate', { expression: 'undefined', userGesture: true });
  });
  return { reloadAtOnce };
}
