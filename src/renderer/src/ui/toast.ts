import { reactive } from 'vue';

export interface Toast {
  key: string | symbol;
  text: string;
  tone?: 'error';
}

export interface ToastOptions {
  /** How long it stays; 2200 ms when absent. */
  duration?: number;
  /** A later toast of the same key takes the place of this one, with a time of its own. */
  key?: string;
  tone?: Toast['tone'];
}

/** What UiHost shows, the oldest first. */
export const toasts = reactive<Toast[]>([]);

const timers = new Map<Toast['key'], ReturnType<typeof setTimeout>>();

/** Each toast has its own time: none cuts another short or prolongs it. */
export function showToast(text: string, { duration = 2200, key, tone }: ToastOptions = {}): void {
  const toast: Toast = { key: key ?? Symbol(), text, tone };
  const index = toasts.findIndex((shown) => shown.key === toast.key);
  if (index >= 0) toasts[index] = toast;
  else toasts.push(toast);
  clearTimeout(timers.get(toast.key));
  timers.set(
    toast.key,
    setTimeout(() => hideToast(toast.key), duration),
  );
}

export function hideToast(key: Toast['key']): void {
  clearTimeout(timers.get(key));
  timers.delete(key);
  const index = toasts.findIndex((shown) => shown.key === key);
  if (index >= 0) toasts.splice(index, 1);
}

/** A press on a toast is no press outside a dialog. */
export function isToast(target: EventTarget | null): boolean {
  return target instanceof Element && target.closest('.ui-toasts') !== null;
}
