import { readFile, rm } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import { errorCode } from '#shared/error-message';
import { openJournal, type Journal } from './journal';
import type { PageStorageOptions } from './port';
import { rename } from './rename';

/** Values are UTF-8: some have megabytes. */
export interface StoredItems {
  /** What the page shall find. */
  entries(): [key: string, value: string][];
  set(key: string, value: Buffer): void;
  remove(key: string): void;
}

/** What the page's local storage holds, on the disk. */
export interface PageStorage extends StoredItems {
  /** Where a damaged file was kept: the page may find less than it has stored. */
  readonly setAside?: string;
  /** Tries once more what the disk has refused, and answers whether everything set so far lies there. */
  written(): Promise<boolean>;
}

/** A slider writes its setting with every move; the disk needs only some of them. */
const WRITE_PAUSE_MS = 100;
const RETRY_PAUSE_MS = 5000;

/** In the journal, the name tells whether the value is encrypted. */
const ITEM = 'item:';
const SECRET = 'secret:';

export async function openPageStorage(
  options: PageStorageOptions,
  onWriteFailed = () => {},
): Promise<PageStorage> {
  const journal = await openJournal(options.file);
  let { setAside } = journal;
  if (journal.values.size > 0) await rm(options.formerFile, { force: true });
  else setAside = (await takeOverFormerFile(journal, options)) ?? setAside;

  const values = new Map<string, Buffer>();
  /** By name, what the journal still has to take. */
  let changes = new Map<string, Buffer | null>();
  let isAsked = false;
  let writing: Promise<void> | null = null;

  for (const [name, stored] of journal.values) {
    if (name.startsWith(ITEM)) values.set(name.slice(ITEM.length), stored);
    else {
      const key = name.slice(SECRET.length);
      try {
        values.set(key, Buffer.from(options.decrypt(stored.toString())));
      } catch (error) {
        // It stays in the journal: the system's key store may be back at the next start.
        console.error(`[shell] "${key}" could not be decrypted:`, error);
      }
    }
  }

  function write() {
    isAsked = true;
    writing ??= writeChanges();
  }

  async function writeChanges() {
    while (isAsked) {
      isAsked = false;
      const taken = changes;
      changes = new Map();
      try {
        await journal.write(taken);
      } catch (error) {
        console.error('[shell] the page storage could not be written:', error);
        changes = new Map([...taken, ...changes]);
        onWriteFailed();
        // A full disk may have room again before the page changes anything else.
        setTimeout(write, RETRY_PAUSE_MS).unref();
      }
      await sleep(WRITE_PAUSE_MS);
    }
    writing = null;
  }

  return {
    setAside,
    entries: () => entriesOf(values),
    set(key, value) {
      if (values.get(key)?.equals(value)) return;
      values.set(key, value);
      changes.set(...storedForm(key, value, options));
      write();
    },
    remove(key) {
      values.delete(key);
      changes.set(ITEM + key, null).set(SECRET + key, null);
      write();
    },
    async written() {
      await writing;
      if (changes.size > 0) write();
      await writing;
      return changes.size === 0;
    },
  };
}

/** What the page's session storage holds: it lasts as long as this process. */
export function createSessionItems(): StoredItems {
  const values = new Map<string, Buffer>();
  return {
    entries: () => entriesOf(values),
    set: (key, value) => void values.set(key, value),
    remove: (key) => void values.delete(key),
  };
}

const entriesOf = (values: ReadonlyMap<string, Buffer>) =>
  [...values].map(([key, value]): [string, string] => [key, value.toString()]);

function storedForm(
  key: string,
  value: Buffer,
  { secretKeys, encrypt }: PageStorageOptions,
): [name: string, stored: Buffer] {
  return secretKeys.includes(key)
    ? [SECRET + key, Buffer.from(encrypt(value.toString()))]
    : [ITEM + key, value];
}

/** Up to version 0.1.19, one JSON text held everything. Answers where it was kept if it can't be read. */
async function takeOverFormerFile(
  journal: Journal,
  options: PageStorageOptions,
): Promise<string | undefined> {
  const { formerFile } = options;
  let text: string;
  try {
    text = await readFile(formerFile, 'utf8');
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
  let stored: Map<string, Buffer>;
  try {
    const { items, secrets } = JSON.parse(text) as Record<'items' | 'secrets', Record<string, string>>;
    stored = new Map([
      ...Object.entries(items).map(([key, value]) => storedForm(key, Buffer.from(value), options)),
      ...Object.entries(secrets).map(([key, value]) => [SECRET + key, Buffer.from(value)] as const),
    ]);
  } catch (error) {
    const aside = `${formerFile}.unreadable-${Date.now()}`;
    await rename(formerFile, aside);
    console.error(`[shell] the page storage is unreadable and was set aside as ${aside}:`, error);
    return aside;
  }
  try {
    await journal.write(stored);
    await rm(formerFile);
  } catch (error) {
    // The journal takes it with its next change.
    console.error('[shell] the page storage could not be taken over yet:', error);
  }
  return undefined;
}
