import { contentTypeOf } from './content-types';
import type { DevToolsSession } from './devtools';
import type { SchemeAnswer, SchemeHandler } from './port';

export interface Schemes {
  readonly names: readonly string[];
  serve(scheme: string, handler: SchemeHandler): void;
  /** Never rejects: a handler that fails gives the page a failed request. */
  answer(address: string): Promise<SchemeAnswer>;
}

export function createSchemes(): Schemes {
  const handlers = new Map<string, SchemeHandler>();
  return {
    get names() {
      return [...handlers.keys()];
    },
    serve(scheme, handler) {
      handlers.set(`${scheme}:`, handler);
    },
    async answer(address) {
      try {
        const url = new URL(address);
        const handler = handlers.get(url.protocol);
        if (!handler) return { status: 404 };
        const { headers, ...answer } = await handler({ url });
        return { ...answer, headers: { 'content-type': contentTypeOf(url.pathname), ...headers } };
      } catch (error) {
        console.error(`[shell] ${address}:`, error);
        return { status: 500 };
      }
    },
  };
}

/** Images and scripts reach the shell as paused requests. */
export async function answerPausedRequests(page: DevToolsSession, schemes: Schemes): Promise<void> {
  page.on<{ requestId: string; request: { url: string } }>(
    'Fetch.requestPaused',
    async ({ requestId, request }) => {
      const { status, headers = {}, body = '' } = await schemes.answer(request.url);
      const answer = {
        requestId,
        responseCode: status,
        responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
        body: Buffer.from(body as Uint8Array).toString('base64'),
      };
      page.tell('Fetch.fulfillRequest', answer);
    },
  );
  const patterns = schemes.names.map((name) => ({ urlPattern: `${name}*` }));
  await page.send('Fetch.enable', { patterns });
}
