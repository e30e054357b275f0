import type { NativeDialogs } from './port';

/** Dialogs are programs of their own, which may take this long to show. */
const OPENING_MS = 3000;

/**
 * The window takes clicks until a dialog has come up: a double click, or an impatient one, would open it twice. The
 * second one counts as cancelled. Later, the first may lie hidden behind the window, and a click opens a new one.
 */
export function openOnce(dialogs: NativeDialogs): NativeDialogs {
  const opening = new Set<string>();

  function once<Options extends { title: string }, Answer>(
    open: (options: Options) => Promise<Answer>,
    cancelled: Answer,
  ) {
    return async (options: Options) => {
      const { title } = options;
      if (opening.has(title)) return cancelled;
      opening.add(title);
      const timer = setTimeout(() => opening.delete(title), OPENING_MS).unref();
      try {
        return await open(options);
      } finally {
        clearTimeout(timer);
        opening.delete(title);
      }
    };
  }

  return {
    openFolder: once(dialogs.openFolder, null),
    openFiles: once(dialogs.openFiles, []),
    saveFile: once(dialogs.saveFile, null),
    message: dialogs.message,
  };
}
