/** Runs so many pieces of work at once; the others wait in the order in which they came, urgent ones before them. */
export function createTurns(atOnce: number) {
  let free = atOnce;
  const waiting: (() => void)[] = [];
  return async function inTurn<Result>(work: () => Promise<Result>, isUrgent = false): Promise<Result> {
    if (free > 0) free--;
    else await new Promise<void>((resolve) => waiting[isUrgent ? 'unshift' : 'push'](resolve));
    try {
      return await work();
    } finally {
      const next = waiting.shift();
      if (next) next();
      else free++;
    }
  };
}
