/*
 * Connects the main process's handlers and listeners with a transport. Handlers are registered by
 * channel through `serve`; the transport then passes each request to `answer`, which restores the
 * arguments and calls the handler. Pushes and eye-blink replies go to listener sets instead, and
 * are lost if nobody listens yet.
 */
import type { EyeBlinkReply } from '../culling-types';
import { channelEntries, type PushChannel, type PushPayloads, type RequestHandlers } from './channels';

/** The main process's end of the bridge: who answers which channel, and who hears the pushes. */
export interface BridgeRegistry {
  serve(handlers: Partial<RequestHandlers>): void;
  push<C extends PushChannel>(channel: C, payload: PushPayloads[C]): void;
  onEyeBlinkResult(listener: (reply: EyeBlinkReply) => void): () => void;

  /** For the transport. */
  served(): string[];
  answer(channel: string, args: unknown[]): Promise<unknown>;
  answersPicture(channel: string): boolean;
  receiveReply(channel: string, payload: unknown): void;
  onPush(listener: (channel: string, payload: unknown) => void): () => void;
}

type Handler = (...args: unknown[]) => unknown;

export function createBridgeRegistry(): BridgeRegistry {
  // Holds request entries only, so `serve` refuses a push channel as unknown.
  const known = new Map(
    channelEntries().flatMap(({ channel, entry }) => (entry.kind === 'request' ? [[channel, entry]] : [])),
  );
  const handlers = new Map<string, Handler>();
  const pushListeners = new Set<(channel: string, payload: unknown) => void>();
  const replyListeners = new Set<(reply: EyeBlinkReply) => void>();
  // A set keeps a function once: registered twice, it is called once, and either returned function
  // removes it.
  const listen = <L>(listeners: Set<L>, listener: L) => {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  };

  return {
    serve(added) {
      for (const [channel, handler] of Object.entries(added)) {
        if (!known.has(channel)) throw new Error(`no such channel: ${channel}`);
        if (handlers.has(channel)) throw new Error(`served twice: ${channel}`);
        handlers.set(channel, handler as Handler);
      }
    },
    push: (channel, payload) => pushListeners.forEach((listener) => listener(channel, payload)),
    onEyeBlinkResult: (listener) => listen(replyListeners, listener),
    served: () => [...handlers.keys()],
    // Being async, it turns a missing handler or a handler's own throw into a rejected promise.
    async answer(channel, args) {
      const handler = handlers.get(channel);
      if (!handler) throw new Error(`"${channel}" is not available in this version`);
      // Entries without `unpack` hand the arguments over as they came.
      return handler(...(known.get(channel)?.unpack?.(...args) ?? args));
    },
    answersPicture: (channel) => known.get(channel)?.picture ?? false,
    receiveReply(channel, payload) {
      // Payloads on other channels are ignored.
      if (channel === 'culling:eyeBlinkResult') {
        replyListeners.forEach((listener) => listener(payload as EyeBlinkReply));
      }
    },
    onPush: (listener) => listen(pushListeners, listener),
  };
}
