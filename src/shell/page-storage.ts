import { readFile, rename } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import type { PageStorageOptions } from './port';
import { replaceFile } from './replace-file';

/** What the page's local storage holds, on the disk. */
export interface PageStorage {
  /** What the page shall find. */
  entries(): [key: string, value: string][];
  set(key: string, value: string): void;
  remove(key: string): void;
  /** Settles when everything set so far lies on the disk. */
  written(): Promise<void>;
}

/** In the file, the values of secret keys stand apart, in their encrypted form. */
interface StoredCopy {
  items: Record<string, string>;
  secrets: Record<string, string>;
}

/** A slider writes its setting with every move; the disk needs only some of them. */
const writePauseMs = 100;
/** A storage of megabytes takes its time to put together: at most a tenth of this process's. */
const restShare = 9;
const retryPauseMs = 5000;

export async function openPageStorage(
  options: PageStorageOptions,
  onWriteFailed = () => {},
): Promise<PageStorage> {
  const { file, encrypt, decrypt } = options;
  const secretKeys = new Set(options.secretKeys);
  const stored = await readCopy(file);
  const values = new Map(Object.entries(stored.items));
  const secrets = new Map(Object.entries(stored.secrets));
  /** Most of a storage of megabytes stays the same from one write to the next. */
  const texts = new Map<string, string>();
  let changed = false;
  let hasFailed = false;
  let writing: Promise<void> | null = null;

  for (const [key, value] of secrets) {
    try {
      values.set(key, decrypt(value));
    } catch (error) {
      // It stays in the copy: the system's key store may be back at the next start.
      console.error(`[shell] "${key}" could not be decrypted:`, error);
    }
  }

  // Of a run that kept it readable.
  for (const key of secretKeys) {
    const value = stored.items[key];
    if (value === undefined) continue;
    secrets.set(key, encrypt(value));
    changed = true;
  }
  if (changed) touch();

  function touch() {
    changed = true;
    writing ??= writeChanges().finally(() => (writing = null));
  }

  function textOf([key, value]: [string, string]): string {
    const text = texts.get(key) ?? `${JSON.stringify(key)}:${JSON.stringify(value)}`;
    texts.set(key, text);
    return text;
  }

  async function writeChanges() {
    while (changed) {
      changed = false;
      const start = performance.now();
      const items = [...values].filter(([key]) => !secrets.has(key)).map(textOf);
      const text = `{"items":{${items.join()}},"secrets":${JSON.stringify(Object.fromEntries(secrets))}}`;
      const spent = performance.now() - start;
      try {
        await replaceFile(file, text);
        hasFailed = false;
      } catch (error) {
        console.error('[shell] the page storage could not be written:', error);
        hasFailed = true;
        onWriteFailed();
        // A full disk may have room again before the page changes anything else.
        setTimeout(touch, retryPauseMs).unref();
      }
      await sleep(Math.max(writePauseMs, restShare * spent));
    }
  }

  return {
    entries: () => [...values],
    set(key, value) {
      if (values.get(key) === value) return;
      values.set(key, value);
      texts.delete(key);
      if (secretKeys.has(key)) secrets.set(key, encrypt(value));
      else secrets.delete(key);
      touch();
    },
    remove(key) {
      values.delete(key);
      texts.delete(key);
      secrets.delete(key);
      touch();
    },
    async written() {
      await writing;
      // The last try before the process ends.
      if (hasFailed) touch();
      await writing;
    },
  };
}

async function readCopy(file: string): Promise<StoredCopy> {
  let text: string;
  try {
    text = await readFile(file, 'utf8');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return { items: {}, secrets: {} };
    throw error;
  }
  try {
    const { items, secrets } = JSON.parse(text) as StoredCopy;
    if (isTextRecord(items) && isTextRecord(secrets)) return { items, secrets };
    throw new Error('not a copy of the page storage');
  } catch (error) {
    const aside = `${file}.unreadable-${Date.now()}`;
    await rename(file, aside);
    console.error(`[shell] the page storage is unreadable and was set aside as ${aside}:`, error);
    return { items: {}, secrets: {} };
  }
}

function isTextRecord(value: unknown): value is Record<string, string> {
  return (
    typeof value === 'object' &&
    value !== null &&
    Object.values(value).every((entry) => typeof entry === 'string')
  );
}
