import { useEventListener } from '@vueuse/core';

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
  // A press beside an open dialog, or its focused button going away, leaves the focus on the page beneath.
  if (target === document.body) return document.querySelector(".ui-dialog[data-state='open']") !== null;
  return target instanceof Element && target.closest(KEYS_OF_THEIR_OWN) !== null;
}

const ARROWS_OF_THEIR_OWN = '[role="slider"], [role="radio"], [role="tab"], [data-arrows]';

export function usesArrows(target: EventTarget | null): boolean {
  return target instanceof Element && target.matches(ARROWS_OF_THEIR_OWN);
}

/**
 * For a press on the picture: the arrows go on from photo to photo, but what has keys of its own gives them back,
 * and what one was typing is done.
 */
export function takeKeysBack(press: PointerEvent) {
  press.preventDefault();
  const { activeElement } = document;
  if (isEditableTarget(activeElement) || usesArrows(activeElement)) (activeElement as HTMLElement).blur();
}

const DRAG_PX = 3;

/**
 * What the mouse has done with gives the keys back: the arrows go on from photo to photo, and a space doesn't press
 * the same button again for the next one. A slider that was only clicked has been chosen for the keyboard.
 */
export function keepKeysWithPhotos() {
  let press = { x: 0, y: 0 };
  let byMouse = false;
  const notePress = ({ x, y }: PointerEvent) => {
    press = { x, y };
    byMouse = true;
  };
  useEventListener(window, 'pointerdown', notePress, { capture: true });
  useEventListener(window, 'keydown', () => (byMouse = false), { capture: true });
  useEventListener(window, 'pointerup', ({ x, y }) => {
    const { activeElement } = document;
    const dragged = Math.hypot(x - press.x, y - press.y) > DRAG_PX;
    if (dragged || !activeElement?.matches('[role="slider"]')) release(activeElement);
  });
  // A list that closes hands the focus to its button.
  useEventListener(window, 'focusin', ({ target, relatedTarget }) => {
    if (byMouse && relatedTarget instanceof Element && relatedTarget.closest('.ui-popup')) release(target);
  });
}

/** The canvas has its own keys, and so has what lies open above the page. */
function release(control: EventTarget | null) {
  if (isEditableTarget(control) || !(control instanceof Element) || control.closest('[data-arrows]')) return;
  if (control.matches('button') || usesArrows(control)) (control as HTMLElement).blur();
}
