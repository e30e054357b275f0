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
        return handler ? await handler({ url }) : { status: 404 };
      } catch (error) {
        console.error(`[shell] ${address}:`, error);
        return { status: 500 };
      }
    },
  };
}
