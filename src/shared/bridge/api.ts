import type { EyeBlinkRequest, EyeBlinkResult } from '../culling-types';
import { errorMessage } from '../error-message';
import { channelEntries, type Api } from './channels';

/** What carries the page's calls to the main process. */
export interface BridgeTransport {
  request(channel: string, args: unknown[]): Promise<unknown>;
  subscribe(channel: string, listener: (payload: unknown) => void): () => void;
  reply(channel: string, payload: unknown): void;
  /** Whether the main process answers this request channel at all. */
  serves(channel: string): boolean;
  pathForFile(file: object): string;
}

/**
 * Structured values are copied at the call: the copy refuses what the page's stores have wrapped, so such
 * a call fails in the page and nothing reaches the main process.
 */
export function buildApi(transport: BridgeTransport): Api {
  const api: Record<string, Record<string, unknown>> = {};
  for (const { namespace, member, channel, entry } of channelEntries()) {
    const members = (api[namespace] ??= {});
    if (entry.kind === 'request') {
      if (entry.optional && !transport.serves(channel)) continue;
      members[member] = async (...args: unknown[]) =>
        transport.request(channel, structuredClone(entry.pack(...args)));
    } else if (entry.kind === 'push') {
      members[member] = (listener: (payload: unknown) => void) => transport.subscribe(channel, listener);
    }
  }
  api.library.getPathForFile = (file: object) => transport.pathForFile(file);
  api.culling.onEyeBlinkRequest = (handler: EyeBlinkHandler) => answerEyeBlinks(transport, handler);
  return api as unknown as Api;
}

type EyeBlinkHandler = (request: EyeBlinkRequest) => EyeBlinkResult | Promise<EyeBlinkResult>;

/** The main process waits for each answer, so a failure is answered as well. */
function answerEyeBlinks(transport: BridgeTransport, handler: EyeBlinkHandler): () => void {
  return transport.subscribe('culling:eyeBlinkRequest', async (payload) => {
    const request = payload as EyeBlinkRequest;
    const reply = (result: EyeBlinkResult) =>
      transport.reply('culling:eyeBlinkResult', structuredClone({ requestId: request.requestId, result }));
    try {
      reply(await handler(request));
    } catch (error) {
      reply({
        backend: 'none',
        faceCount: 0,
        minEyeOpenness: 1,
        smileExempt: false,
        faces: [],
        error: errorMessage(error),
      });
    }
  });
}
