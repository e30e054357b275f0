/** The last operation on each file. */
const turns = new Map<string, Promise<unknown>>();

/** Operations on one file follow each other in the order of the calls, so that the newest content is the one that stays. */
export function inTurn<Result>(file: string, run: () => Promise<Result>): Promise<Result> {
  const turn = (turns.get(file) ?? Promise.resolve()).then(run, run);
  turns.set(file, turn);
  const forget = () => void (turns.get(file) === turn && turns.delete(file));
  turn.then(forget, forget);
  return turn;
}

/** For the end of the process, which must not overtake what is on its way to the disk. */
export async function turnsDone() {
  await Promise.allSettled(turns.values());
}
