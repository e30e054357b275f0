const numbers = new WeakMap<object, number>();
let last = 0;

/** A text that only this object has, for cache keys: whatever is replaced gets another one. So do null and nothing. */
export function identityOf(object: object | null | undefined): string {
  if (!object) return String(object);
  let number = numbers.get(object);
  if (number === undefined) numbers.set(object, (number = ++last));
  return `#${number}`;
}
