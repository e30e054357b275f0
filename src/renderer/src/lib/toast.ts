import { reactive } from 'vue';

export interface ToastOptions {
  /** How long it stays; 2200 ms when absent. */
  duration?: number;
  /** A later toast of the same key takes the place of the one shown, with its own time. Absent: its text. */
  key?: string;
  tone?: 'error';
}

interface Toast {
  key: string;
  text: string;
  tone?: ToastOptions['tone'];
}

/** What `UiHost` shows, the oldest first. */
export const toasts = reactive<Toast[]>([]);

const timers = new Map<Toast['key'], ReturnType<typeof setTimeout>>();

/** A line at the bottom of the window. Each has a time of its own: none cuts another short or prolongs it. */
export function showToast(text: string, { duration = 2200, key = text, tone }: ToastOptions = {}): void {
  const toast: Toast = { key, text, tone };
  const shown = toasts.findIndex((other) => other.key === toast.key);
  if (shown < 0) toasts.push(toast);
  else toasts[shown] = toast;

  clearTimeout(timers.get(toast.key));
  const remove = () => {
    timers.delete(toast.key);
    toasts.splice(
      toasts.findIndex((other) => other.key === toast.key),
      1,
    );
  };
  timers.set(toast.key, setTimeout(remove, duration));
}
