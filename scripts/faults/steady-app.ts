import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import type { MessageToTest } from '../../src/shell/test-driver';
import { launchApp, type LaunchedApp, type LaunchOptions } from '../../tests/support/app';

/** Nobody waits that long, but the machine may be busy. */
const PATIENCE_MS = 60_000;

declare global {
  /** What the window has told of failures since the last look. */
  var warnings: Set<string>;
}

/** Runs in the page. */
function keepWarnings() {
  globalThis.warnings = new Set();
  setInterval(() => {
    for (const line of document.body.innerText.split('\n'))
      if (/失败(?!时)|未能保存|未生效|不会生效|没有回传|空间不足|连接不上/.test(line))
        warnings.add(line.trim());
  }, 250);
}

/** Not if Playwright came while the page was being loaded, and missed its beginning. */
const answers = (page: Page) =>
  Promise.race([page.evaluate(() => true), pause(10_000, false)]).catch(() => false);

/** The application, whichever of its windows stands there now. */
export async function launchSteadily(options: LaunchOptions) {
  const { desktop = {} } = options;
  let app: LaunchedApp;
  /** Each crash, reload and start makes another one. */
  let page = 0;
  let isThere = false;

  async function start() {
    page++;
    app = await launchApp({ ...options, dataDir: app?.dataDir ?? options.dataDir, desktop });
    follow(app.page);
    app.process.on('message', ({ kind }: MessageToTest) => kind === 'ready' && void connectAnew());
  }
  function follow(next: Page) {
    isThere = true;
    app = { ...app, page: next };
    next.setDefaultTimeout(PATIENCE_MS);
    next.evaluate(keepWarnings).catch(() => {});
    next.once('crash', connectAnew);
    next.once('framenavigated', connectAnew);
  }
  /** Whatever still waits for the page before fails at once. */
  async function connectAnew() {
    const mine = ++page;
    isThere = false;
    while (mine === page && isRunning()) {
      const next = await app.samePage().catch(() => null);
      if (next && (await answers(next)) && mine === page) return follow(next);
      await pause(500);
    }
  }
  const isRunning = () => app.process.exitCode === null && app.process.signalCode === null;

  // Where a page dies while it connects, Playwright throws past every caller.
  process.on('uncaughtException', (error) => {
    if (!error.stack?.includes('playwright-core')) throw error;
    void connectAnew();
  });

  await start();
  return {
    get app() {
      return app;
    },
    get page() {
      return page;
    },
    isRunning,
    start,
    /** Since the last call, as far as the window is still the same. */
    warnings: () =>
      app.page
        .evaluate(() => {
          const told = [...warnings];
          warnings.clear();
          return told;
        })
        .catch(() => []),
    /** Does it again if the page went away meanwhile. */
    async steadily<Result>(step: () => Promise<Result>): Promise<Result> {
      for (;;) {
        const before = page;
        try {
          return await step();
        } catch (error) {
          // Another one may be on its way.
          for (let tries = 0; tries < 200 && (page === before || !isThere); tries++) await pause(100);
          if (page === before) throw error;
        }
      }
    },
  };
}
