import type { Readable, Writable } from 'node:stream';

/** A raw DevTools message, as it crosses the browser's pipe. */
export interface DevToolsMessage {
  id?: number;
  sessionId?: string;
  method?: string;
  params?: Record<string, unknown>;
  result?: unknown;
  error?: { message: string };
}

export interface DevToolsSession {
  send<Result = unknown>(method: string, params?: object): Promise<Result>;
  /** For commands whose answer or failure changes nothing: the browser may be on its way out. */
  tell(method: string, params?: object): void;
  on<Params>(method: string, listener: (params: Params) => void): void;
}

export interface DevTools extends DevToolsSession {
  /** The session of one target, once `Target.attachToTarget` has given its id. */
  session(id: string): DevToolsSession;
  sendRaw(message: DevToolsMessage): void;
  /** Sees every message first and answers whether it was its own. */
  intercept(own: (message: DevToolsMessage) => boolean): void;
}

interface Waiting {
  resolve(result: unknown): void;
  reject(error: Error): void;
}

export function connectDevTools(toBrowser: Writable, fromBrowser: Readable): DevTools {
  const waiting = new Map<number, Waiting>();
  const listeners = new Map<string, ((params: never) => void)[]>();
  let lastId = 0;
  let gone = false;
  let isOwn: (message: DevToolsMessage) => boolean = () => false;

  function sendRaw(message: DevToolsMessage) {
    toBrowser.write(`${JSON.stringify(message)}\0`);
  }

  function receive(message: DevToolsMessage) {
    if (isOwn(message)) return;
    if (message.id !== undefined) {
      const call = waiting.get(message.id);
      waiting.delete(message.id);
      if (message.error) call?.reject(new Error(message.error.message));
      else call?.resolve(message.result);
    } else {
      const key = `${message.sessionId ?? ''} ${message.method}`;
      for (const listener of listeners.get(key) ?? []) listener(message.params as never);
    }
  }

  function session(sessionId?: string): DevToolsSession {
    const send = <Result>(method: string, params: object = {}) =>
      new Promise<Result>((resolve, reject) => {
        if (gone) return reject(new Error(`The browser is gone: ${method}`));
        waiting.set(++lastId, { resolve: resolve, reject });
        sendRaw({ id: lastId, sessionId, method, params: params as Record<string, unknown> });
      });
    return {
      send,
      tell: (method, params) => void send(method, params).catch(() => {}),
      on(method, listener) {
        const key = `${sessionId ?? ''} ${method}`;
        listeners.set(key, [...(listeners.get(key) ?? []), listener]);
      },
    };
  }

  readMessages(fromBrowser, (text) => receive(JSON.parse(text) as DevToolsMessage));
  fromBrowser.on('close', () => {
    gone = true;
    for (const call of waiting.values()) call.reject(new Error('The browser is gone'));
    waiting.clear();
  });
  // A browser that was killed breaks the pipe; its exit is handled where it was started.
  toBrowser.on('error', () => {});
  fromBrowser.on('error', () => {});

  return { ...session(), session, sendRaw, intercept: (own) => (isOwn = own) };
}

/** Each message on the pipe ends with a zero byte. */
function readMessages(source: Readable, onMessage: (text: string) => void) {
  let parts: Buffer[] = [];
  source.on('data', (chunk: Buffer) => {
    let start = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      parts.push(chunk.subarray(start, end));
      start = end + 1;
      const text = Buffer.concat(parts).toString();
      parts = [];
      onMessage(text);
    }
    if (start < chunk.length) parts.push(chunk.subarray(start));
  });
}
