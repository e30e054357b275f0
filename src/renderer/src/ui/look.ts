/** `shell` follows the system's light or dark setting, `editor` is always dark. */
export type Look = 'shell' | 'editor';

/** The look belongs to the whole window: menus and dialogs open outside the element that asked for them. */
export function setLook(look: Look): void {
  document.documentElement.dataset.look = look;
}
