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
  | { kind: 'connect' }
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
 * Each of the test's DevTools clients gets a root session of its own: neither the shell nor the client before it
 * hears its answers. Another window takes the place of the one before.
 */
export function letTestDrive(devTools: DevTools, page: DevToolsSession) {
  stopDriving();
  const sessions = new Set<string>();
  let root = Promise.resolve('');
  async function connect(before: string) {
    sessions.clear();
    if (before) devTools.tell('Target.detachFromTarget', { sessionId: before });
    const { sessionId } = await devTools.send<{ sessionId: string }>('Target.attachToBrowserTarget');
    sessions.add(sessionId);
    return sessionId;
  }
  devTools.intercept((message) => {
    if (!message.sessionId || !sessions.has(message.sessionId)) return false;
    if (message.method === 'Target.attachedToTarget') sessions.add(message.params?.sessionId as string);
    const [first] = sessions;
    tell({
      kind: 'devtools',
      message: message.sessionId === first ? { ...message, sessionId: undefined } : message,
    });
    return true;
  });
  stopDriving = hear(async (message) => {
    if (message.kind === 'connect') root = root.then(connect).catch(() => '');
    if (message.kind === 'devtools') devTools.sendRaw({ sessionId: await root, ...message.message });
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
