/**
 * A copy that the bridge accepts of a value from a store: the store has wrapped it at every depth, and a
 * shallow copy keeps the wrapping of what lies inside. Make it at each call. Not for what holds pixels or
 * other typed arrays: they would become records.
 */
export function toIpcSafe<T>(value: T): T {
  return JSON.parse(JSON.stringify(value)) as T;
}
