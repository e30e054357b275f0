import type { Desktop } from './desktop';
import type { DevTools, DevToolsMessage, DevToolsSession } from './devtools';

/**
 * End-to-end tests start the application as a child with a message channel and `PELLUX_TEST_DRIVER=1`.
 * Over that channel they drive the page, which only this process can reach, and answer for the user's
 * desktop: its dialogs, file manager and browser.
 */
export type MessageToTest =
  | { kind: 'ready' }
  | { kind: 'devtools'; message: DevToolsMessage }
  | { kind: 'result'; id: number; result?: unknown; error?: string }
  | { kind: 'desktop'; id: number; action: string; args: unknown[] };

export type MessageFromTest =
  | { kind: 'devtools'; message: DevToolsMessage }
  | { kind: 'command'; id: number; method: string; params?: object }
  | { kind: 'answer'; id: number; answer: unknown };

export const isDrivenByTest = process.env.PELLUX_TEST_DRIVER === '1' && process.send !== undefined;

function tell(message: MessageToTest) {
  process.send?.(message);
}

function hear(listener: (message: MessageFromTest) => void): () => void {
  const hearMessage = (message: unknown) => listener(message as MessageFromTest);
  process.on('message', hearMessage);
  return () => void process.off('message', hearMessage);
}

let stopDriving = () => {};

/**
 * The test's DevTools client gets a root session of its own, so that it and the shell don't mix. Another window
 * takes the place of the one before.
 */
export async function letTestDrive(devTools: DevTools, page: DevToolsSession) {
  stopDriving();
  const { sessionId: root } = await devTools.send<{ sessionId: string }>('Target.attachToBrowserTarget');
  const sessions = new Set([root]);
  devTools.intercept((message) => {
    if (!message.sessionId || !sessions.has(message.sessionId)) return false;
    if (message.method === 'Target.attachedToTarget') sessions.add(message.params?.sessionId as string);
    const isRoot = message.sessionId === root;
    tell({ kind: 'devtools', message: isRoot ? { ...message, sessionId: undefined } : message });
    return true;
  });
  stopDriving = hear((message) => {
    if (message.kind === 'devtools') devTools.sendRaw({ sessionId: root, ...message.message });
    if (message.kind === 'command') {
      const { id, method, params } = message;
      page.send(method, params).then(
        (result) => tell({ kind: 'result', id, result }),
        (error: Error) => tell({ kind: 'result', id, error: error.message }),
      );
    }
  });
  tell({ kind: 'ready' });
}

export function desktopOfTest(): Desktop {
  const waiting = new Map<number, (answer: unknown) => void>();
  let lastId = 0;
  hear((message) => {
    if (message.kind !== 'answer') return;
    waiting.get(message.id)?.(message.answer);
    waiting.delete(message.id);
  });
  const ask =
    (action: string) =>
    <Answer>(...args: unknown[]) =>
      new Promise<Answer>((resolve) => {
        waiting.set(++lastId, resolve as (answer: unknown) => void);
        tell({ kind: 'desktop', id: lastId, action, args });
      });
  return {
    dialogs: {
      openFolder: ask('openFolder'),
      openFiles: ask('openFiles'),
      saveFile: ask('saveFile'),
      message: ask('message'),
    },
    openExternal: ask('openExternal'),
    showItemInFolder: ask('showItemInFolder'),
    notify: (title, text) => void ask('notify')(title, text),
  };
}
