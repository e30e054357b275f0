import { counters } from './counters';

type Actions = Record<string, (...args: never[]) => unknown>;

/** What is to be done once the photo that is being opened can be edited, in its order. */
let held: ((editable: boolean) => void)[] | null = null;

export function noteOpening() {
  held ??= [];
}

export function noteOpened(editable: boolean) {
  const work = held ?? [];
  held = null;
  for (const follow of work) follow(editable);
}

export const holdsWork = () => Boolean(held?.length);

/** Settles with nothing if the photo is left first, or can't be opened. */
function inTurn<Answer>(action: () => Answer): Promise<Awaited<Answer> | undefined> {
  return new Promise((resolve, reject) => {
    held!.push((editable) => {
      try {
        resolve(editable ? (action() as Awaited<Answer>) : undefined);
      } catch (failure) {
        reject(failure);
      }
    });
  });
}

/** What changes the open photo's edit comes once that is there, and after all that is held. */
export const whenEditable = async <Answer>(change: () => Answer): Promise<Awaited<Answer> | undefined> =>
  held ? inTurn(change) : await change();

/** Comes in its turn after the work that is held; without any, not at all. */
export const followHeldWork = async <Answer>(next: () => Answer): Promise<Awaited<Answer> | undefined> =>
  holdsWork() ? inTurn(next) : undefined;

/** Settles once no work is held any more, with whether any was done meanwhile. */
export const heldWorkDone = async () => (await followHeldWork(() => true)) ?? false;

/**
 * A quick hand edits a photo that is still being opened: what it does follows as soon as the photo's own edit can be
 * changed. When the hand goes on to another photo first, that is then; only what `needsPicture` is dropped.
 */
export function afterOpening<Some extends Actions>(actions: Some, { needsPicture = false } = {}): Some {
  const following = Object.entries(actions).map(([name, action]) => [
    name,
    (...args: never[]) => {
      if (!held) return action(...args);
      // It is still at the slider of the photo before.
      if (counters.pointerFromBefore) return undefined;
      return inTurn(() => (needsPicture && counters.leftUnopened ? undefined : action(...args)));
    },
  ]);
  return Object.fromEntries(following) as Some;
}
