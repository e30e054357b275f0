import type { Shell } from './connection';

/** The window is an application: what a browser does with keys, wheel and links must not happen. */
export function leaveBrowserHabits(mac: boolean, shell: Shell) {
  addEventListener('keydown', (event) => isBrowserKey(event, mac) && event.preventDefault(), true);
  // Ctrl and the wheel would scale the whole page.
  addEventListener('wheel', (event) => event.ctrlKey && event.preventDefault(), {
    capture: true,
    passive: false,
  });
  // Last of all: the page's own menus leave an event alone that is prevented already.
  addEventListener('contextmenu', (event) => !isTextField(event) && event.preventDefault());

  for (const type of ['click', 'auxclick'] as const) {
    addEventListener(type, (event) => {
      const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement);
      if (!link?.href || event.defaultPrevented || event.button === 2) return;
      const leavesPage = link.origin !== location.origin || link.target || event.button === 1;
      if (!leavesPage && !event.ctrlKey && !event.shiftKey && !event.metaKey) return;
      event.preventDefault();
      shell.wish({ wish: 'open', address: link.href });
    });
  }
  globalThis.open = (address) => {
    if (address) shell.wish({ wish: 'open', address: new URL(address, location.href).href });
    return null;
  };
}

/** With the command key held, these work in the page's text fields; the other keys are the application's. */
const editingKeys = new Set(['a', 'c', 'v', 'x', 'y', 'z', 'backspace', 'delete', 'insert', 'home', 'end']);
const systemKeysOnMac = new Set(['h', 'm', 'q']);
const modifierKeys = new Set(['control', 'shift', 'alt', 'meta']);
/** Back, forward, home and the browser's menus. */
const browserKeysWithAlt = new Set(['arrowleft', 'arrowright', 'home', 'd', 'e', 'f']);

/** The page's own handlers still get these keys. */
export function isBrowserKey(event: KeyboardEvent, mac: boolean): boolean {
  const key = event.key.toLowerCase();
  if (modifierKeys.has(key) || event.getModifierState('AltGraph')) return false;
  // F11 fills the screen; Alt+F4 closes the window; Shift+F10 is the right click of the keyboard.
  if (/^f\d+$/.test(key)) return key !== 'f11' && !event.altKey && !(key === 'f10' && event.shiftKey);
  if (mac ? event.metaKey : event.ctrlKey) {
    if (key.startsWith('arrow') || (mac && systemKeysOnMac.has(key))) return false;
    // With Shift, most of them are the browser's: Ctrl+Shift+Delete clears its data, Ctrl+Shift+C inspects.
    return !editingKeys.has(key) || (event.shiftKey && !['z', 'v', 'home', 'end'].includes(key));
  }
  // The browser's own task manager.
  if (key === 'escape') return event.shiftKey;
  return event.altKey && !mac && browserKeysWithAlt.has(key);
}

function isTextField(event: Event): boolean {
  const [target] = event.composedPath();
  return (
    target instanceof HTMLTextAreaElement ||
    (target instanceof HTMLInputElement && target.selectionStart !== null) ||
    (target instanceof HTMLElement && target.isContentEditable)
  );
}
