const KEYS_OF_THEIR_OWN = [
  'input',
  'textarea',
  'select',
  '[contenteditable]:not([contenteditable="false"])',
  // What is open above the page: one searches lists by typing, and a dialog has nothing to do with the photo.
  '.ui-popup',
  // One that fades away still has the focus, but a quick hand is back at the photo.
  '[role="dialog"]:not([data-state="closed"])',
  '[role="alertdialog"]:not([data-state="closed"])',
].join();

/** Shortcuts of the window leave a press alone that goes to text or to something open above the page. */
export function isEditableTarget(target: EventTarget | null): boolean {
  return target instanceof Element && target.closest(KEYS_OF_THEIR_OWN) !== null;
}

/**
 * For a press on the picture: the arrows go on from photo to photo, but what has keys of its own gives them back,
 * and what one was typing is done.
 */
export function takeKeysBack(press: PointerEvent) {
  press.preventDefault();
  const { activeElement } = document;
  if (activeElement instanceof HTMLElement && isEditableTarget(activeElement)) activeElement.blur();
}
