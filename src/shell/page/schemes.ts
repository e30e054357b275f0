import type { ShellSetup } from './messages';

/**
 * The browser hands the shell images and scripts of the application's own schemes, but fails the page's
 * own requests before that. These go to the page's server instead.
 */
export function fetchSchemes({ schemes, secret }: ShellSetup) {
  const browserFetch = globalThis.fetch;
  globalThis.fetch = (input, init) => {
    const address = input instanceof Request ? input.url : String(input);
    if (!schemes.some((scheme) => address.startsWith(scheme))) return browserFetch(input, init);
    const signal = init?.signal ?? (input instanceof Request ? input.signal : undefined);
    return browserFetch(`/scheme?address=${encodeURIComponent(address)}`, {
      signal,
      headers: { 'x-shell-secret': secret },
    });
  };
}
