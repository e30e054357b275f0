import { isRecord } from '#shared/is-record';
import { showToast } from './toast';

type Form = () => unknown;

/** Characters. What is longer takes a moment to write: the screen shows the change first. */
const LONG_VALUE = 200_000;
const LONG_VALUE_PAUSE_MS = 100;
/** A value that can be shorter should be: it would take a frame with each change. */
const TOO_LONG_VALUE = 2_000_000;
const lengths = new Map<string, number>();
/** By key, the fullest form that was not too long. */
const usedForms = new Map<string, number>();
/** By key, what is still to be written. */
const waiting = new Map<string, () => void>();
const timers = new Set<string>();

/**
 * Undefined when there is nothing usable under the key. What can't be read is copied aside: the next
 * write would be its end.
 */
export function loadStored(key: string, what: string, isUsable: (value: unknown) => boolean): unknown {
  let text: string | null = null;
  try {
    text = localStorage.getItem(key);
    if (text === null) return undefined;
    lengths.set(key, text.length);
    usedForms.delete(key);
    const value: unknown = JSON.parse(text);
    if (isUsable(value)) return value;
    console.error(`${what}: not in the expected form`);
  } catch (error) {
    console.error(`${what}:`, error);
  }
  if (text !== null) setAside(key, text);
  return undefined;
}

/** A choice that is not worth a word when it can't be stored: it then holds for this run. */
export function storeFlag(key: string, on: boolean) {
  try {
    localStorage.setItem(key, on ? '1' : '0');
  } catch (error) {
    console.warn(`[storage] "${key}" could not be stored:`, error);
  }
}

export function loadStoredFlag(key: string): boolean {
  try {
    return localStorage.getItem(key) === '1';
  } catch {
    return false;
  }
}

export function setAside(key: string, text: string) {
  const aside = `${key}.unreadable-${Date.now()}`;
  showToast('部分已保存的项目、标记或设置无法读取，原内容已另存', {
    key: 'storage-unreadable',
    tone: 'error',
    duration: 8000,
  });
  try {
    localStorage.setItem(aside, text);
    console.error(`[storage] kept a copy of "${key}" as "${aside}"`);
  } catch (error) {
    console.error(`[storage] no room for a copy of "${key}":`, error);
  }
}

/** Tries each form in turn, the fullest first. The user hears of it when none finds room. */
export function store(key: string, what: string, ...forms: Form[]): void {
  if (isLong(key)) writeSoon(key, () => write(key, what, forms));
  else write(key, what, forms);
}

const isLong = (key: string) => (lengths.get(key) ?? 0) >= LONG_VALUE;

function writeSoon(key: string, writeNow: () => void) {
  waiting.set(key, writeNow);
  if (timers.has(key)) return;
  timers.add(key);
  setTimeout(() => finishWaiting(key), LONG_VALUE_PAUSE_MS);
}

function finishWaiting(key: string) {
  timers.delete(key);
  const writeNow = waiting.get(key);
  waiting.delete(key);
  writeNow?.();
}

/** What only waits for the screen. */
export function storeWaiting() {
  for (const key of [...timers]) finishWaiting(key);
}

/** Before the window closes. Tidies up as well. */
export function finishStoring() {
  for (const key of [...waiting.keys()]) finishWaiting(key);
}

/** Answers whether one of the forms was stored. */
function write(key: string, what: string, forms: readonly Form[]): boolean {
  let failure: unknown;
  for (let i = usedForms.get(key) ?? 0; i < forms.length; i++) {
    try {
      const text = JSON.stringify(forms[i]());
      if (text.length > TOO_LONG_VALUE && i < forms.length - 1) continue;
      localStorage.setItem(key, text);
      lengths.set(key, text.length);
      usedForms.set(key, i);
      return true;
    } catch (error) {
      failure = error;
    }
  }
  console.error(`${what}:`, failure);
  tellStorageFailure();
  return false;
}

export function tellStorageFailure() {
  showToast('磁盘空间不足或不可写，刚才的更改还没有保存。请腾出空间，不要关闭软件', {
    key: 'storage-failed',
    tone: 'error',
    duration: 8000,
  });
}

type Entries<Entry> = Record<string, Entry>;

/** By key of a long record, the entries changed since it was stored whole; null stands for a removed one. */
const changes = new Map<string, Entries<unknown>>();
const MANY_CHANGES = 1000;
const changesKey = (key: string) => `${key}.changes`;

export function loadStoredRecord<Entry>(key: string, what: string): Entries<Entry> {
  const record = (loadStored(key, what, isRecord) ?? {}) as Entries<Entry>;
  const changed = (loadStored(changesKey(key), what, isRecord) ?? {}) as Entries<Entry | null>;
  changes.set(key, changed);
  for (const [id, entry] of Object.entries(changed)) {
    if (entry === null) delete record[id];
    else record[id] = entry;
  }
  return record;
}

/**
 * For a record that grows for years: the few entries that change at a time are stored on their own, and join
 * the others when they have become many, or before the window closes.
 */
export function storeRecord<Entry>(
  key: string,
  what: string,
  record: () => Entries<Entry>,
  changedIds: readonly string[],
): void {
  const changed = changes.get(key) ?? {};
  const writeWhole = () => {
    if (!write(key, what, [record]) || Object.keys(changed).length === 0) return;
    changes.delete(key);
    write(changesKey(key), what, [() => ({})]);
  };
  if (!isLong(key)) return writeWhole();
  if (Object.keys(changed).length + changedIds.length > MANY_CHANGES) return writeSoon(key, writeWhole);
  for (const id of changedIds) changed[id] = record()[id] ?? null;
  changes.set(key, changed);
  write(changesKey(key), what, [() => changed]);
  waiting.set(key, writeWhole);
}
