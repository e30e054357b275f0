/** What the page reads of a request that failed in the main process. */
export const remoteFailureText = (channel: string, message: string): string =>
  `Error invoking remote method '${channel}': Error: ${message}`;

export const isRemoteFailureText = (text: string): boolean => /error invoking remote method/i.test(text);

/** The main process's own words. */
export const unwrapRemoteFailure = (text: string): string =>
  text.replace(/^Error invoking remote method '[^']*': (Error: )?/, '');
