import { removeDataDir, startApp } from '../tests/support/app';

/** The real application, signed in, on a data folder of its own that goes with it. */
export async function openApp() {
  const app = await startApp({ signedIn: true });
  return {
    ...app,

    /** Runs it in the page and answers its value, or what its promise brings. */
    async evaluate<T>(expression: string) {
      const { result, exceptionDetails } = await app.cdp<{
        result: { value: T };
        exceptionDetails?: { text: string; exception?: { description?: string } };
      }>('Runtime.evaluate', { expression, awaitPromise: true, returnByValue: true, userGesture: true });
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
      return result.value;
    },

    async close() {
      await app.quit();
      await removeDataDir(app.dataDir);
    },
  };
}
