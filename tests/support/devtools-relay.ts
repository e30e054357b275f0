import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { chromium, type Page } from 'playwright-core';
import { WebSocketServer } from 'ws';
import type { DevToolsMessage } from '../../src/shell/devtools';
import type { MessageFromTest, MessageToTest } from '../../src/shell/test-driver';
import { PATIENCE_MS } from './patience';

/**
 * The application alone holds the browser's pipe; it passes on what Playwright says and hears, one client's at a time:
 * the signal ends this one, also while it still connects.
 */
export async function driveWithPlaywright(app: ChildProcess, signal: AbortSignal): Promise<Page> {
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0 });
  signal.addEventListener('abort', () => {
    for (const client of server.clients) client.terminate();
    server.close();
  });
  await once(server, 'listening');
  // One that was killed counts as connected for a moment; without a callback, the failure would end the test.
  const tell = (message: MessageFromTest) => app.connected && app.send(message, () => {});
  server.on('connection', (socket) => {
    tell({ kind: 'connect' });
    const unanswered = new Set<number>();
    socket.on('message', (data) => {
      const message = JSON.parse(String(data)) as DevToolsMessage;
      unanswered.add(message.id!);
      tell({ kind: 'devtools', message });
    });
    const passOn = (raw: unknown) => {
      const told = raw as MessageToTest;
      if (told.kind !== 'devtools') return;
      const { message } = told;
      // While a crashed page is loaded again, the browser may answer twice, which Playwright doesn't survive.
      if (message.id === undefined || unanswered.delete(message.id)) socket.send(JSON.stringify(message));
    };
    app.on('message', passOn);
    socket.on('close', () => app.off('message', passOn));
  });
  const { port } = server.address() as AddressInfo;
  const browser = await chromium.connectOverCDP(`ws://127.0.0.1:${port}/`, { timeout: PATIENCE_MS });
  const [page] = browser.contexts()[0].pages();
  page.setDefaultTimeout(PATIENCE_MS);
  // The shell answers the question before the window closes; Playwright would answer it first.
  page.on('dialog', () => {});
  return page;
}
