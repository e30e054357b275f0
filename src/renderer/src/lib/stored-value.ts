import { showToast } from '../ui/toast';

type Form = () => unknown;

/** Characters. What is longer takes a moment to write: the screen shows the change first. */
const LONG_VALUE = 200_000;
const LONG_VALUE_PAUSE_MS = 100;
/** A value that can be shorter should be. */
const TOO_LONG_VALUE = 4_000_000;
const lengths = new Map<string, number>();
const waiting = new Map<string, () => void>();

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
    const value: unknown = JSON.parse(text);
    if (isUsable(value)) return value;
    console.error(`${what}: not in the expected form`);
  } catch (error) {
    console.error(`${what}:`, error);
  }
  if (text !== null) setAside(key, text);
  return undefined;
}

export function setAside(key: string, text: string) {
  const aside = `${key}.unreadable-${Date.now()}`;
  try {
    localStorage.setItem(aside, text);
    console.error(`[storage] kept a copy of "${key}" as "${aside}"`);
  } catch (error) {
    console.error(`[storage] no room for a copy of "${key}":`, error);
  }
}

/** Tries each form in turn, the fullest first. The user hears of it when none finds room. */
export function store(key: string, what: string, ...forms: Form[]): void {
  const isFirst = !waiting.has(key);
  if ((lengths.get(key) ?? 0) < LONG_VALUE) return write(key, what, forms);
  waiting.set(key, () => write(key, what, forms));
  if (isFirst) setTimeout(() => finishWaiting(key), LONG_VALUE_PAUSE_MS);
}

function finishWaiting(key: string) {
  waiting.get(key)?.();
  waiting.delete(key);
}

/** Before the window closes. */
export function finishStoring() {
  for (const key of [...waiting.keys()]) finishWaiting(key);
}

function write(key: string, what: string, forms: readonly Form[]) {
  let failure: unknown;
  for (const form of forms) {
    try {
      const text = JSON.stringify(form());
      if (text.length > TOO_LONG_VALUE && form !== forms.at(-1)) continue;
      localStorage.setItem(key, text);
      lengths.set(key, text.length);
      return;
    } catch (error) {
      failure = error;
    }
  }
  console.error(`${what}:`, failure);
  tellStorageFailure();
}

export function tellStorageFailure() {
  showToast('磁盘空间不足或不可写，刚才的更改还没有保存。请腾出空间，不要关闭软件', {
    key: 'storage-failed',
    tone: 'error',
    duration: 8000,
  });
}
