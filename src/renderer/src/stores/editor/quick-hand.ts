import { counters } from './counters';

type Actions = Record<string, (...args: never[]) => unknown>;

/** Settles with whether the photo that is being opened can be edited. */
let opening: { editable: Promise<boolean>; settle(editable: boolean): void; holdsWork: boolean } | null =
  null;

export function noteOpening() {
  if (opening) return;
  let settle = (_editable: boolean) => {};
  const editable = new Promise<boolean>((resolve) => (settle = resolve));
  opening = { editable, settle, holdsWork: false };
}

export function noteOpened(editable: boolean) {
  opening?.settle(editable);
  opening = null;
}

/** Settles once no work is held any more, with whether any was done meanwhile. */
export const heldWorkDone = async () => (opening?.holdsWork ? opening.editable : false);

/** Comes in its turn after the work that is held; without any, not at all. */
export function followHeldWork(next: () => void) {
  if (opening?.holdsWork) void opening.editable.then((editable) => editable && next());
}

/**
 * A quick hand edits a photo that is still being opened: what it does follows as soon as the photo's own edit is
 * there, and is dropped with the photo when the hand goes on to another one.
 */
export function afterOpening<Some extends Actions>(actions: Some): Some {
  const held = Object.entries(actions).map(([name, action]) => [
    name,
    (...args: never[]) => {
      if (!opening) return action(...args);
      // It is still at the slider of the photo before.
      if (counters.pointerFromBefore) return undefined;
      opening.holdsWork = true;
      return opening.editable.then((editable) => (editable ? action(...args) : undefined));
    },
  ]);
  return Object.fromEntries(held) as Some;
}
