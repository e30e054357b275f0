/** For each key one queue: its work goes on in the order of the calls, and what fails holds nothing up. */
export function createQueues<Key>() {
  const last = new Map<Key, Promise<unknown>>();
  return {
    /** The last piece of work of each queue that isn't empty. */
    last: last as ReadonlyMap<Key, Promise<unknown>>,
    inTurn<Result>(key: Key, run: () => Promise<Result>): Promise<Result> {
      const turn = (last.get(key) ?? Promise.resolve()).then(run, run);
      last.set(key, turn);
      const forget = () => void (last.get(key) === turn && last.delete(key));
      turn.then(forget, forget);
      return turn;
    },
  };
}
