import { showToast } from '../ui/toast';

/**
 * Undefined when there is nothing usable under the key. What can't be read is copied aside: the next
 * write would be its end.
 */
export function loadStored(key: string, what: string, isUsable: (value: unknown) => boolean): unknown {
  let text: string | null = null;
  try {
    text = localStorage.getItem(key);
    if (text === null) return undefined;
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
export function store(key: string, what: string, ...forms: (() => unknown)[]): void {
  let failure: unknown;
  for (const form of forms) {
    try {
      localStorage.setItem(key, JSON.stringify(form()));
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
