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
