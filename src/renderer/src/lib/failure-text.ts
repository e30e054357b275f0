import { unwrapRemoteFailure } from '#shared/bridge/remote-failure';
import { systemErrorText } from '#shared/system-error-text';

/** The text of a failed call without the bridge's wrapper, or the caller's own when it has none. */
export function failureText(error: unknown, fallback: string): string {
  const text = error instanceof Error ? error.message : typeof error === 'string' ? error : '';
  const message = unwrapRemoteFailure(text).trim();
  return systemErrorText(error) ?? (message || fallback);
}
