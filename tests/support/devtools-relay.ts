import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { chromium, type Page } from 'playwright-core';
import { WebSocketServer } from 'ws';
import type { DevToolsMessage } from '../../src/shell/devtools';
import type { MessageFromTest, MessageToTest } from '../../src/shell/test-driver';

/** The application alone holds the browser's pipe; it passes on what Playwright says and hears. */
export async function driveWithPlaywright(
  app: ChildProcess,
): Promise<{ page: Page; disconnect: () => void }> {
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0 });
  await once(server, 'listening');
  const tell = (message: MessageFromTest) => app.connected && app.send(message);
  server.on('connection', (socket) => {
    tell({ kind: 'connect' });
    socket.on('message', (data) => {
      tell({ kind: 'devtools', message: JSON.parse(String(data)) as DevToolsMessage });
    });
    const passOn = (raw: unknown) => {
      const message = raw as MessageToTest;
      if (message.kind === 'devtools') socket.send(JSON.stringify(message.message));
    };
    app.on('message', passOn);
    socket.on('close', () => app.off('message', passOn));
  });
  const { port } = server.address() as AddressInfo;
  const browser = await chromium.connectOverCDP(`ws://127.0.0.1:${port}/`);
  const [page] = browser.contexts()[0].pages();
  // The shell answers the question before the window closes; Playwright would answer it first.
  page.on('dialog', () => {});
  return {
    page,
    disconnect() {
      for (const client of server.clients) client.terminate();
      server.close();
    },
  };
}
