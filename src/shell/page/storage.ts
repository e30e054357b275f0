import type { Shell } from './connection';
import type { StorageArea } from './messages';

type Items = [key: string, value: string][];

/**
 * Stands in for the browser's own storage. That one refuses more than a few megabytes, which the marks of
 * many photos exceed, takes long for each large value, and leaves a readable copy on the disk. Its session
 * storage is gone after a crash of the browser, while the application runs on.
 */
export function keepStorage(secret: string, shell: Shell) {
  const stored = readStored(secret);
  for (const area of ['local', 'session'] as const) {
    const value = createStorage(area, stored[area], shell);
    Object.defineProperty(globalThis, `${area}Storage`, { value });
  }
}

function createStorage(area: StorageArea, stored: Items, shell: Shell) {
  const items = new Map(stored);
  const storage = {
    get length() {
      return items.size;
    },
    key: (index: number) => [...items.keys()][index] ?? null,
    getItem: (key: string) => items.get(String(key)) ?? null,
    setItem(key: string, value: string) {
      items.set(String(key), String(value));
      shell.store(area, String(key), String(value));
    },
    removeItem(key: string) {
      items.delete(String(key));
      shell.wish({ wish: 'forget', area, key: String(key) });
    },
    clear() {
      for (const key of [...items.keys()]) storage.removeItem(key);
    },
  };
  const isOwn = (key: string | symbol): key is keyof typeof storage => key in storage;
  return new Proxy(storage, {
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
}

/** The page's first lines already read what is stored, so this has to wait for the answer. */
function readStored(secret: string): Record<StorageArea, Items> {
  const request = new XMLHttpRequest();
  request.open('GET', '/storage', false);
  request.setRequestHeader('x-shell-secret', secret);
  request.send();
  if (request.status !== 200) throw new Error('the stored settings can not be read');
  return JSON.parse(request.responseText) as Record<StorageArea, Items>;
}
