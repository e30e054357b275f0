/** What the user may read of a failure: the main process's own words, without the bridge's address. */
export function failureText(failure: unknown): string {
  const text = failure instanceof Error ? failure.message : String(failure);
  return text.replace(/^Error invoking remote method '[^']*': (\w*Error: )?/, '');
}
