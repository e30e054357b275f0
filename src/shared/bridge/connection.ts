import { errorOf, failureOf, type Failure } from '../error-message';
import { buildApi, type BridgeTransport } from './api';
import { joinBytes } from '../join-bytes';
import type { Api } from './channels';
import { decodeMessage, encodeMessage } from './codec';
import type { BridgeRegistry } from './registry';
import { remoteFailureText } from './remote-failure';

/** One end of a road for whole binary messages. */
export interface BridgeConnection {
  /** What may be overtaken holds nothing up that is sent after it. */
  send(parts: readonly Uint8Array[], mayBeOvertaken?: boolean): void;
  onMessage(listener: (message: ArrayBuffer) => void): void;
}

type Message =
  | { kind: 'request'; id: number; channel: string; args: unknown[] }
  | { kind: 'answer'; id: number; value: unknown }
  | ({ kind: 'failure'; id: number } & Failure)
  | { kind: 'push' | 'reply'; channel: string; payload: unknown };

const send = (connection: BridgeConnection, message: Message, mayBeOvertaken = false) =>
  connection.send(encodeMessage(message), mayBeOvertaken);

/** The main process's end. */
export function serveConnection(registry: BridgeRegistry, connection: BridgeConnection): () => void {
  connection.onMessage((data) => {
    const message = decodeMessage(data) as Message;
    if (message.kind === 'reply') registry.receiveReply(message.channel, message.payload);
    if (message.kind === 'request') void answer(message.id, message.channel, message.args);
  });
  async function answer(id: number, channel: string, args: unknown[]) {
    try {
      const value = await registry.answer(channel, args);
      send(connection, { kind: 'answer', id, value }, registry.answersPicture(channel));
    } catch (error) {
      send(connection, { kind: 'failure', id, ...failureOf(error) });
    }
  }
  return registry.onPush((channel, payload) => send(connection, { kind: 'push', channel, payload }));
}

export interface PageEnd {
  served: readonly string[];
  pathForFile(file: object): string;
}

/** The page's end. */
export function connectTransport(connection: BridgeConnection, page: PageEnd): BridgeTransport {
  const served = new Set(page.served);
  const waiting = new Map<
    number,
    { resolve(value: unknown): void; reject(error: Error): void; channel: string }
  >();
  const subscriptions = new Map<string, Set<{ call(payload: unknown): void }>>();
  // When the page is loaded again, late answers to the one before it must not meet its own numbers.
  let lastId = Date.now();

  connection.onMessage((data) => {
    const message = decodeMessage(data) as Message;
    if (message.kind === 'push') {
      for (const subscription of [...(subscriptions.get(message.channel) ?? [])]) {
        queueMicrotask(() => subscription.call(message.payload));
      }
    } else if (message.kind === 'answer' || message.kind === 'failure') {
      const call = waiting.get(message.id);
      waiting.delete(message.id);
      if (message.kind === 'answer') call?.resolve(message.value);
      else call?.reject(errorOf({ ...message, message: remoteFailureText(call.channel, message.message) }));
    }
  });

  return {
    request: (channel, args) =>
      new Promise((resolve, reject) => {
        const id = ++lastId;
        send(connection, { kind: 'request', id, channel, args });
        waiting.set(id, { resolve, reject, channel });
      }),
    subscribe(channel, listener) {
      // Each call is a subscription of its own, also with the same listener.
      const subscription = { call: listener };
      const all = subscriptions.get(channel) ?? new Set();
      subscriptions.set(channel, all.add(subscription));
      return () => void all.delete(subscription);
    },
    reply: (channel, payload) => send(connection, { kind: 'reply', channel, payload }),
    serves: (channel) => served.has(channel),
    pathForFile: page.pathForFile,
  };
}

/**
 * An `api` on a registry in the same process, for tests: everything crosses as the real messages do,
 * and what the real road refuses is refused.
 */
export function createLocalApi(
  registry: BridgeRegistry,
  pathForFile: PageEnd['pathForFile'] = () => '',
): Api {
  const ends = [
    new Set<(message: ArrayBuffer) => void>(),
    new Set<(message: ArrayBuffer) => void>(),
  ] as const;
  const end = (from: 0 | 1): BridgeConnection => ({
    onMessage: (listener) => void ends[from].add(listener),
    send(parts) {
      const message = joinBytes(parts).buffer;
      queueMicrotask(() => ends[from === 0 ? 1 : 0].forEach((listener) => listener(message)));
    },
  });
  serveConnection(registry, end(0));
  return buildApi(connectTransport(end(1), { served: registry.served(), pathForFile }));
}
