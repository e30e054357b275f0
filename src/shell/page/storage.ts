import type { Shell } from './connection';

/**
 * Stands in for the browser's local storage. That one refuses more than a few megabytes, which the marks of
 * many photos exceed, takes long for each large value, and leaves a readable copy on the disk.
 */
export function keepLocalStorage(secret: string, shell: Shell) {
  const items = new Map(readItems(secret));
  const storage = {
    get length() {
      return items.size;
    },
    key: (index: number) => [...items.keys()][index] ?? null,
    getItem: (key: string) => items.get(String(key)) ?? null,
    setItem(key: string, value: string) {
      items.set(String(key), String(value));
      shell.store(String(key), String(value));
    },
    removeItem(key: string) {
      items.delete(String(key));
      shell.wish({ wish: 'forget', key: String(key) });
    },
    clear() {
      for (const key of [...items.keys()]) storage.removeItem(key);
    },
  };
  const isOwn = (key: string | symbol): key is keyof typeof storage => key in storage;
  const value = new Proxy(storage, {
    get: (_, key) => (isOwn(key) ? storage[key] : items.get(String(key))),
    set(_, key, text: string) {
      storage.setItem(String(key), text);
      return true;
    },
    deleteProperty(_, key) {
      storage.removeItem(String(key));
      return true;
    },
  });
  Object.defineProperty(globalThis, 'localStorage', { value });
}

/** The page's first lines already read what is stored, so this has to wait for the answer. */
function readItems(secret: string): [string, string][] {
  const request = new XMLHttpRequest();
  request.open('GET', '/storage', false);
  request.setRequestHeader('x-shell-secret', secret);
  request.send();
  if (request.status !== 200) throw new Error('the stored settings can not be read');
  return JSON.parse(request.responseText) as [string, string][];
}
