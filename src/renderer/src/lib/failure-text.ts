/** The text of a failed call without the bridge's wrapper, or the caller's own when it has none. */
export function failureText(error: unknown, fallback: string): string {
  const text = error instanceof Error ? error.message : typeof error === 'string' ? error : '';
  return text.replace(/^Error invoking remote method '[^']*': (Error: )?/, '').trim() || fallback;
}
